// The list of errors, memory, texts and lists of names.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/support.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <span>

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

constexpr const char* kUnknownError = "Unknown error code was encountered";
constexpr const char* kErrorTexts[] = {
    "NO_FTK_ERRORS: No errors are pending",
    "ERR_NO_MEM: Not enough memory to complete operation",
    "ERR_INVALID_ARG: The argument passed to the function is invalid.  Usually caused by a NULL pointer or "
    "an out of range numeric argument.",
    "ERR_INVALID_DATA: The structure passed as an argument to the function has invalid or out of range data "
    "in its fields.",
    "ERR_INVALID_CHUNK: An invalid chunk structure was encountered while reading the database. Usually "
    "caused by a corrupt database or file",
    "ERR_INVALID_DATABASE: The database passed as an argument has not be created yet.",
    "ERR_WRONG_DATABASE: The database passed as an argument is the wrong kind of database for this function.",
    "ERR_UNFOUND_CHUNK: The database is missing important file chunks needed to fill out the requested "
    "structure.  Usually caused by a corrupt database or file",
    "ERR_WRONG_OBJECT: The name passed to the functions exists, but is not the type of object asked for.  "
    "For example, asking for a mesh object with the GetCameraByNamevts function.",
    "ERR_NO_SUCH_FILE: The filename passed as an argument for reading does not exist",
    "ERR_INIT_FAILED: Failed to initialize structure passed as an argument",
    "ERR_OPENING_FILE: Could not open requested file",
    "ERR_CLOSING_FILE: Could not close requested file",
    "ERR_READING_FILE: Error occurred while reading file",
    "ERR_CREATING_DATABASE: Error occurred while creating database",
    "ERR_READING_DATABASE: Error occurred while reading database",
    "ERR_WRITING_DATABASE: Error occurred while writing database",
    "ERR_WRITING_FILE: Error occurred while writing file",
    "ERR_STRING_TOO_LONG: String encountered in file, structure, or as an argument was longer than expected. "
    " Possibly caused by an uninitialized pointer, corrupt file or database",
    "ERR_TOO_MANY_FILES: The toolkit has reached its maximum open file limit of 252 files.",
    kUnknownError,
    kUnknownError,
    "N_ERRORS: More errors were reported then could be recorded.",
};
static_assert(std::size(kErrorTexts) == N_ERRORS + 1);

constexpr int kListedErrors = 19;
constexpr int kOverflowEntry = 20;
constexpr uint32_t kNameListStep = 5;

template <class Number>
Number CopyValue(const void* source, void* destination)
{
    Number value = 0;
    if (AreGiven(source, destination)) {
        std::memcpy(&value, source, sizeof(value));
        std::memcpy(destination, &value, sizeof(value));
    }
    return value;
}

void* Checked(void* block)
{
    if (!block)
        Fail(ERR_NO_MEM);
    return block;
}

void FreeNames(namelistvts& list)
{
    for (uint32_t i = 0; list.names && i < list.capacity; ++i)
        Free(list.names[i]);
    Free(list.names);
    list = {};
}

} // namespace

bool errorpendingvts = false;
errorentryvts errorlistvts[21] = {};

void PushErrorvts(int32_t code)
{
    errorpendingvts = true;
    for (int i = 0; i < kListedErrors; ++i) {
        if (errorlistvts[i].code == 0) {
            errorlistvts[i] = {code, GetErrorTextvts(code)};
            errorlistvts[i + 1].code = 0;
            return;
        }
    }
    if (errorlistvts[kOverflowEntry].code != 0)
        code = N_ERRORS;
    errorlistvts[kOverflowEntry] = {code, GetErrorTextvts(code)};
}

void ClearErrorsvts()
{
    errorpendingvts = false;
    for (errorentryvts& entry : std::span(errorlistvts, kOverflowEntry))
        entry.code = 0;
}

void DumpErrorsvts(std::FILE* stream)
{
    for (int i = kListedErrors; stream && i >= 0; --i)
        if (errorlistvts[i].code != 0)
            std::fprintf(stream, "%s\n", errorlistvts[i].text);
}

const errorentryvts* GetErrorListvts() { return errorlistvts; }

const char* GetErrorTextvts(int32_t code)
{
    return uint32_t(code) < std::size(kErrorTexts) ? kErrorTexts[code] : kUnknownError;
}

void* vtsftk::Allocate(size_t size) { return size ? Checked(NyxSdkMalloc(size)) : nullptr; }

void* vtsftk::AllocateZeroed(size_t count, size_t size)
{
    return count && size ? Checked(NyxSdkCalloc(count, size)) : nullptr;
}

void* vtsftk::Duplicate(const void* block, size_t size)
{
    void* copy = block ? Allocate(size) : nullptr;
    return copy ? std::memcpy(copy, block, size) : nullptr;
}

char* vtsftk::DuplicateText(std::string_view text)
{
    auto* copy = static_cast<char*>(Allocate(text.size() + 1));
    if (copy)
        copy[text.copy(copy, text.size())] = 0;
    return copy;
}

void vtsftk::SetName(char* field, size_t size, const char* name)
{
    std::memset(field, 0, size);
    if (TextOf(name).copy(field, size - 1) < TextOf(name).size())
        Fail(ERR_STRING_TOO_LONG);
}

char* DuplicateStringvts(const char* text) { return text ? DuplicateText(text) : nullptr; }

uint32_t StringLengthvts(const char* text, uint32_t limit)
{
    if (!AreGiven(text))
        return 0;
    const size_t longest = size_t(limit) + 1, length = strnlen(text, longest + 1);
    return length <= longest || Fail(ERR_STRING_TOO_LONG) ? uint32_t(length) : 0;
}

int CompareStringNoCasevts(const char* a, const char* b)
{
    return std::clamp(CompareNoCase(TextOf(a), TextOf(b)), -1, 1);
}

uint16_t CopyValue16vts(const void* source, void* destination)
{
    return CopyValue<uint16_t>(source, destination);
}
uint32_t CopyValue32vts(const void* source, void* destination)
{
    return CopyValue<uint32_t>(source, destination);
}
uint64_t CopyValue64vts(const void* source, void* destination)
{
    return CopyValue<uint64_t>(source, destination);
}

void InitNameListvts(namelistvts** list, uint32_t count)
{
    if (list && *list)
        FreeNames(**list);
    if (!InitRecord(list))
        return;
    const uint32_t capacity = count ? count : kNameListStep;
    if (auto* names = static_cast<char**>(AllocateZeroed(capacity, sizeof(char*))))
        **list = {count, capacity, names};
}

void AddToNameListvts(namelistvts** list, const char* name)
{
    if (!AreGiven(list, name) || (!*list && !InitRecord(list)))
        return;
    namelistvts& names = **list;
    KMemoryPtr<char> copy(DuplicateText(name));
    if (!copy)
        return;
    if (names.count >= names.capacity) {
        const uint32_t capacity = names.capacity + kNameListStep;
        auto* grown = static_cast<char**>(Checked(NyxSdkRealloc(names.names, capacity * sizeof(char*))));
        if (!grown)
            return;
        std::fill(grown + names.capacity, grown + capacity, nullptr);
        names = {names.count, capacity, grown};
    }
    Free(names.names[names.count]);
    names.names[names.count++] = copy.release();
}

void ReleaseNameListvts(namelistvts** list)
{
    if (AreGiven(list) && *list) {
        FreeNames(**list);
        Free(*list);
    }
}

} // namespace nyxsdk_cm_infra
