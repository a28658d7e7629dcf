#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace nyxsdk_cm_infra
{

struct KNyxImpl;

/// Puts records into the stream of a field file, in its form. After an error it does nothing.
class KFieldWriter
{
public:
    explicit KFieldWriter(KNyxImpl& file) : mFile(file) {}

    /// Begins at the top level, where the stream stands.
    void Reset();
    /// Ends all that is open and the section's list of records, also after an error. Then as Reset.
    void EndList();
    bool IsInBlock() const { return mLevels.size() > 1; }

    void Begin(const char* name);
    void End();
    void BeginBlock();
    void EndBlock();
    void WriteComment(const char* text);

    template <class T>
    void WriteValue(T value);
    void WriteText(const char* text);
    void WriteRaw(const void* data, int size);
    int GetRawMaximum() const;
    template <class T>
    void WriteArray(int count, const T* values, int size, int stride);
    bool WriteFile(const char* name, const char* otherName);

private:
    /// The record of a level whose header is not complete yet.
    struct KLevel
    {
        long mStart = -1; // -1 before the first record
        uint32_t mValueCount = 0;
        uint32_t mValuesLength = 0;
    };

    KNyxImpl& mFile;
    std::vector<KLevel> mLevels{1};
};

} // namespace nyxsdk_cm_infra
