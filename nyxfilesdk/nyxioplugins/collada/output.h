#pragma once

#include "nyxfilesdk/nyxioplugins/common/text_writer.h"

#include <cmath>
#include <span>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Writes XML as it comes, an element a line, and the shapes that recur in COLLADA. An element holds either
/// elements or a text:
///
///     out.Open("znear").Set("sid", "znear").Numbers({near}).Close();
class KColladaOutput
{
public:
    /// What one entry of a source is.
    enum EArray { eNumbers, eMatrices, eNames, eIds, eVectors, eUVs, eColors };
    static constexpr int kNone = -1;

    explicit KColladaOutput(KTextWriter& file);

    KColladaOutput& Open(const char* name);
    /// The element is left out unless another one is opened in it. The attributes are a ready text.
    void OpenIfUsed(const char* name, KString attributes = {});
    /// An attribute of the element that was just opened. Its parts are not escaped.
    KColladaOutput& Set(const char* name, const auto&... parts)
    {
        ((mFile << ' ' << name << "=\"") << ... << parts) << '"';
        return *this;
    }
    /// Whether XML allows a name: it may have letters of all languages, but no blanks.
    static bool IsName(const char* text);
    /// The name for people: the one in the scene, if that is allowed, else the id.
    KColladaOutput& SetName(const KString& name, const KString& id, const char* ending = "");
    void Close(int count = 1);

    /// For a text that needs no escapes.
    KTextWriter& Content();
    /// Any text.
    KColladaOutput& Text(const char* text);
    /// The next one of a list of whole numbers, which is all that the element holds.
    void ListNumber(std::integral auto number)
    {
        if (mState == eInTag)
            Content() << number;
        else
            mFile.Put(' ', number);
    }
    /// With blanks between them.
    KColladaOutput& Numbers(std::span<const double> numbers);
    KColladaOutput& Numbers(std::initializer_list<double> numbers) { return Numbers(std::span(numbers)); }

    void Input(const char* semantic, const KString& sourceId, int offset = kNone, int set = kNone);
    /// The function is called with each index in turn. It gives a number, a name, or a span of an entry's
    /// numbers. Only a source of single numbers names its parameter.
    template <class Get>
    void Source(const KString& id, EArray kind, size_t count, Get get, const char* parameter = "")
    {
        BeginSource(id, kind, count);
        for (size_t i = 0, place = 0; i < count; ++i) {
            const auto& entry = get(i);
            if constexpr (std::is_convertible_v<decltype(entry), std::string_view>)
                AddName(entry, place);
            else if constexpr (std::is_convertible_v<decltype(entry), double>)
                AddEntry({&entry, 1}, kind, place);
            else
                AddEntry(entry, kind, place);
        }
        EndSource(id, kind, count, parameter);
    }

private:
    struct KElement
    {
        const char* name;
        KString attributes;
    };

    void BeginTag(const char* name);
    void Indent();
    void AddNumber(double number);
    void BeginSource(const KString& id, EArray kind, size_t count);
    // The place is that in the line.
    void AddName(std::string_view name, size_t& place);
    void AddEntry(std::span<const double> numbers, EArray kind, size_t& place);
    void EndSource(const KString& id, EArray kind, size_t count, const char* parameter);

    KTextWriter& mFile;
    std::vector<const char*> mOpen;
    std::vector<KElement> mWaiting;                       // inside those
    enum { eInTag, eInText, eInLines } mState = eInLines; // of the innermost open one
};

} // namespace nyxsdk_cm_infra
