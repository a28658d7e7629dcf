#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/math/value_templates.h"
#include "nyxfilesdk/messages/xml_helper.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <unordered_map>
#include <vector>

// The tree of a COLLADA file and the values in its texts. Names compare exactly. Functions take null for an
// element without content. The texts that they return lie in the tree.

namespace nyxsdk_cm_infra
{

class KColladaReport;

using KColladaElement = const _xmlNode*;

std::string_view KColladaGetName(KColladaElement element);
/// Empty when it is absent.
std::string_view KColladaGetAttribute(KColladaElement element, std::string_view name);
/// An attribute that holds an integer; 0 when it is absent.
int KColladaGetInt(KColladaElement element, std::string_view name);
/// The id that an attribute such as "source" refers to: its text without the first character.
std::string_view KColladaGetReference(KColladaElement element, std::string_view name);
/// What follows the first "#" of the attribute "url".
std::string_view KColladaGetUrl(KColladaElement element);

inline bool KColladaIsOneOf(std::string_view name, std::initializer_list<std::string_view> names)
{
    return std::ranges::find(names, name) != names.end();
}

inline KColladaElement KColladaFindChildElement(KColladaElement element, const char* name)
{
    return *KXmlChildren(element, name);
}
KColladaElement KColladaFindTechnique(KColladaElement element, std::string_view profile);

/// Reads the values of a text one after the other, in place and whatever the locale. Behind the last one they
/// are 0 or empty.
class KColladaValues
{
public:
    explicit KColladaValues(const char* text) : mAt(text) { SkipBlanks(); }
    explicit KColladaValues(KColladaElement element);

    /// Stands between the lists of one text; no XML document has it.
    static constexpr char kListMark = 1;

    bool AtEnd() const { return !*mAt || *mAt == kListMark; }
    /// Goes from the end of a list to the next one of the text. False when there is none.
    bool NextList()
    {
        if (*mAt != kListMark)
            return false;
        ++mAt;
        SkipBlanks();
        return true;
    }
    /// How many words are left in all lists. There are as many numbers, and no more integers.
    size_t CountWords() const;

    std::string_view NextWord();
    void SkipWords(int64_t count)
    {
        for (; count > 0 && !AtEnd(); --count)
            NextWord();
    }
    /// A word that does not begin like a number is 0.
    double NextNumber();
    /// Passes over all but digits and minus signs, each of which turns the sign: "Weight2" is 2. One that is
    /// too large is the largest.
    int NextInt()
    {
        // Nearly all are a few digits and a blank.
        const char* at = mAt;
        unsigned value = 0;
        for (; IsAsciiDigit(*at); ++at)
            value = value * 10 + unsigned(*at - '0');
        if (at == mAt || at - mAt > 9 || !IsEndOfWord(*at))
            return NextOddInt();
        mAt = at;
        SkipBlanks();
        return int(value);
    }

private:
    /// XML has no other control characters than blanks.
    static bool IsEndOfWord(char c) { return static_cast<unsigned char>(c) <= ' '; }
    void SkipBlanks()
    {
        const char* at = mAt;
        while (*at > kListMark && IsEndOfWord(*at))
            ++at;
        mAt = at;
    }
    int NextOddInt();

    const char* mAt; // at a word or the end of a list
};

/// Three numbers; white when none is left.
nyxVectorTemplate3<double> KColladaNextColor(KColladaValues& values);

class KColladaDocument;

/// The items of a "source" element.
class KColladaSource
{
public:
    enum EKind { eNumbers, eNames, eVector2s, eVector3s, eColors, eMatrices };

    /// False unless the array reaches as far as the accessor asks.
    bool Open(const KColladaDocument& document, KColladaElement source, EKind kind);
    /// Numbers and names count singly, however many make an item.
    int GetCount() const { return mCount * (mCountsSingly ? int(mGaps.size()) - 1 : 1); }

    /// Writes perItem numbers for each item, and the filler for those that an item lacks.
    void Read(double* numbers, int perItem, double filler = 0) const;
    std::vector<double> Read(int perItem = 1) const;
    std::vector<std::string_view> ReadNames() const;

private:
    template <class Function>
    void ForEachItem(Function function) const;

    KColladaValues mValues{""};
    int mCount = 0; // of items
    bool mCountsSingly = false;
    std::vector<int> mGaps{0}; // the words to pass over before each value of an item, and behind the last
};

/// A parsed file, and its elements by their ids.
class KColladaDocument
{
public:
    /// False for a file that is no XML, or that declares entities.
    bool Parse(const char* fileName);
    KColladaElement GetRoot() const { return mRoot.get(); }
    /// Also warns of elements that may stand in many places, and are never read.
    void MakeIndex(KColladaReport& report);

    /// The first element of that name and id.
    KColladaElement Find(std::string_view name, std::string_view id) const;
    /// What the attribute "source" of an input or a channel refers to. The owner's children come first.
    KColladaElement FindSource(KColladaElement owner, KColladaElement input,
                               const char* name = "source") const;
    /// What the accessor of a source refers to; else the source's own array.
    KColladaElement FindArray(KColladaElement source, KColladaElement accessor, bool ofNames) const;
    /// The values of an array from the word at the offset on, and the count of its words. Many sources may
    /// share an array, so this doesn't read all words before the offset.
    KColladaValues FindWord(KColladaElement array, int64_t offset, int64_t& count) const;

private:
    using KKey = std::pair<std::string_view, std::string_view>; // name and id
    struct KHash
    {
        size_t operator()(const KKey& key) const { return std::hash<std::string_view>()(key.second); }
    };

    KXmlRoot mRoot;
    std::unordered_map<KKey, KColladaElement, KHash> mIndex;
    std::map<std::pair<KColladaElement, KKey>, KColladaElement> mRepeated; // by their owners
    struct KWordMarks
    {
        int64_t count = 0;
        std::vector<KColladaValues> values; // at regular distances
    };
    mutable std::unordered_map<KColladaElement, KWordMarks> mWordMarks; // of arrays that are shared
};

} // namespace nyxsdk_cm_infra
