/*
 * Turns the bytes of a field file into a tree of records, and such a tree back into bytes. Reading
 * opens a copy in memory, catches the header through a callback while the file opens, and then
 * goes through the sections; writing puts the parts out in that order to a temporary file and
 * returns its content. Part 0 is thus the header and part 1 the main section, and both must be
 * there before a tree is written. ReadValue and WriteValue are two halves of one mapping from type
 * codes to calls of the field file, so a new code needs a case in both. Values of text files carry
 * too little type, and the guessing functions choose a code for them.
 */
#include "tests/fuzz/record_tree.h"

#include "nyxfilesdk/base/text/number_text.h"
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "tests/temporary_folder.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <limits>
#include <memory>
#include <sstream>

using namespace nyxsdk_cm_infra;

namespace
{

/// The field file writes these by itself.
constexpr std::string_view kOwnRecords[] = {"NYXHeaderExtension", "NYXVersion", "EncryptionType", "FileId",
                                            "CreationTime",       "Creator"};

// Converting a number outside the range of an integer type is undefined, so it is first brought to
// the nearest limit: 300 becomes 127 as a signed char. NaN passes through a clamp and is therefore
// turned into 0 beforehand.
template <class T>
T Narrowed(long double number)
{
    using Limits = std::numeric_limits<T>;
    if constexpr (std::is_floating_point_v<T>)
        return T(number);
    else
        return std::isnan(number) ? T() : T(std::clamp<long double>(number, Limits::min(), Limits::max()));
}

// Copies the elements out of the file and takes no more than the first 65536 of them.
template <class T>
KTreeValue ReadArray(KNyx& file, char code)
{
    int count = 0;
    const T* elements = file.FieldReadArray(count, static_cast<const T*>(nullptr));
    return {code, "", {elements, elements + std::min(count, 1 << 16)}};
}

// Takes a text for a number only when the parser uses up all of it: "12" gives 'I', "5000000000"
// gives 'L' because it doesn't fit an int, "1.5" gives 'D', and "12a" stays text. A single
// character in a "Key" becomes 'C', unless it is a digit, which the first test has already taken.
KTreeValue GuessValue(const std::string& text, std::string_view record)
{
    long long whole = 0;
    double number = 0;
    if (!text.empty() && ParseNumber(text, whole) == text.size())
        return KTreeValue::Number(whole == int(whole) ? 'I' : 'L', whole);
    if (!text.empty() && ParseNumber(text, number) == text.size())
        return KTreeValue::Number('D', number);
    return record == "Key" && text.size() == 1 ? KTreeValue::Number('C', text[0]) : KTreeValue::Text(text);
}

// Reads doubles and calls them ints if each is whole and within the range of int. An empty array
// counts as ints too, while a NaN equals nothing and keeps the array at doubles.
KTreeValue GuessArray(KNyx& file)
{
    KTreeValue array = ReadArray<double>(file, 'd');
    if (std::ranges::all_of(array.numbers,
                            [](long double number) { return Narrowed<int>(number) == number; }))
        array.code = 'i';
    return array;
}

KTreeValue ReadValue(KNyx& file, std::string_view record)
{
    int size = 0;
    // clang-format off
    switch (const char code = file.FieldReadGetType()) {
    case 'C': return KTreeValue::Number(code, file.FieldReadCH());
    // All four sizes come through the widest call. The kept code lets WriteValue narrow them
    // again.
    case 'Z': case 'Y': case 'I': case 'L': return KTreeValue::Number(code, file.FieldReadLL());
    case 'F': case 'D': return KTreeValue::Number(code, file.FieldReadD());
    case 'b': return ReadArray<bool>(file, code);
    case 'c': return ReadArray<unsigned char>(file, code);
    case 'h': return ReadArray<short>(file, code);
    case 'i': return ReadArray<int>(file, code);
    case 'l': return ReadArray<long long>(file, code);
    case 'f': return ReadArray<float>(file, code);
    case 'd': return ReadArray<double>(file, code);
    case 'a': return GuessArray(file);
    case 'S': return file.IsBinary() ? KTreeValue::Text(file.FieldReadC()) : GuessValue(file.FieldReadC(), record);
    }
    // clang-format on
    const char* bytes = static_cast<const char*>(file.FieldReadR(&size));
    // Any other code is taken as raw bytes and becomes 'R'.
    return {'R', {bytes, bytes + size}, {}};
}

void ReadBlock(KNyx& file, KTreeRecord& parent)
{
    // Takes all instances of one field and then those of the next, so records of different fields
    // that alternate in the file come out grouped.
    for (int field = 0; field < file.FieldGetCount(); ++field) {
        for (int instance = 0; file.FieldReadBegin(field, instance); ++instance) {
            KTreeRecord& record = parent.children.emplace_back(file.FieldGetName(field));
            while (file.FieldReadGetRemain() > 0)
                record.values.push_back(ReadValue(file, record.name));
            // The elements of such an array are already among the values, so no block is looked
            // for.
            const bool endsWithElements =
                !file.IsBinary() && !record.values.empty() && record.values.back().IsArray();
            record.hasBlock = !endsWithElements && file.FieldReadBlockBegin();
            if (record.hasBlock) {
                ReadBlock(file, record);
                file.FieldReadBlockEnd();
            }
        }
    }
}

KTreeRecord ReadPart(KNyx& file)
{
    KTreeRecord part;
    ReadBlock(file, part);
    // Without this a tree that is written would hold these records twice. The test covers the top
    // level of a part alone; deeper records of the same names stay.
    std::erase_if(part.children, [](const KTreeRecord& record) {
        return std::ranges::find(kOwnRecords, record.name) != std::end(kOwnRecords);
    });
    return part;
}

template <class T>
void WriteArray(KNyx& file, const KTreeValue& value, void (KNyx::*write)(int, const T*, int, int))
{
    // A vector won't do here, since a vector of bool has no plain array of bool to hand out.
    const auto elements = std::make_unique<T[]>(value.numbers.size());
    std::ranges::transform(value.numbers, elements.get(), Narrowed<T>);
    (file.*write)(int(value.numbers.size()), elements.get(), 1, 0);
}

void WriteValue(KNyx& file, const KTreeValue& value)
{
    // A changed tree may have a number code without any number, which then counts as 0. Further
    // numbers of a single value are ignored.
    const long double number = value.numbers.empty() ? 0 : value.numbers[0];
    // clang-format off
    switch (value.code) {
    case 'C': return file.FieldWriteCH(Narrowed<char>(number));
    case 'Z': return file.FieldWriteByte(Narrowed<signed char>(number));
    case 'Y': return file.FieldWriteShort(Narrowed<short>(number));
    case 'I': return file.FieldWriteI(Narrowed<int>(number));
    case 'L': return file.FieldWriteLL(Narrowed<long long>(number));
    case 'F': return file.FieldWriteF(Narrowed<float>(number));
    case 'D': return file.FieldWriteD(Narrowed<double>(number));
    case 'S': return file.FieldWriteC(value.text.c_str());
    case 'R': return file.FieldWriteR(value.text.data(), int(value.text.size()));
    case 'b': return WriteArray(file, value, &KNyx::FieldWriteArrayB);
    case 'c': return WriteArray(file, value, &KNyx::FieldWriteArrayBytes);
    case 'h': return WriteArray(file, value, &KNyx::FieldWriteArrayShort);
    case 'i': return WriteArray(file, value, &KNyx::FieldWriteArrayI);
    case 'l': return WriteArray(file, value, &KNyx::FieldWriteArrayLL);
    case 'f': return WriteArray(file, value, &KNyx::FieldWriteArrayF);
    case 'd': return WriteArray(file, value, &KNyx::FieldWriteArrayD);
    }
    // clang-format on
}

void WriteBlock(KNyx& file, const KTreeRecord& parent)
{
    for (const KTreeRecord& record : parent.children) {
        // A name longer than 255 characters loses the rest.
        file.FieldWriteBegin(record.name.substr(0, 255).c_str());
        for (const KTreeValue& value : record.values) {
            WriteValue(file, value);
            file.GetError().ClearLastError(); // a value that is refused is left out
        }
        // A record that had no block gets one as soon as a change has given it children.
        if (record.hasBlock || !record.children.empty()) {
            file.FieldWriteBlockBegin();
            WriteBlock(file, record);
            file.FieldWriteBlockEnd();
        }
        file.FieldWriteEnd();
    }
}

} // namespace

// The reference holds until the next change to these children, because adding one can move the
// others.
KTreeRecord& KTreeRecord::Need(std::string_view childName)
{
    auto found = std::ranges::find(children, childName, &KTreeRecord::name);
    return found != children.end() ? *found : children.emplace_back(std::string(childName));
}

std::optional<KRecordTree> KRecordTree::Read(std::string_view bytes)
{
    // ProjectOpen calls this back while it handles the header, so the part is complete once the
    // file is open.
    struct KHeader : KNyxFileHeaderInfo
    {
        bool ReadExtendedHeaderInformation(KNyx* file) override
        {
            part = ReadPart(*file);
            return true;
        }
        KTreeRecord part;
    } header;

    // The file is opened on memory that isn't const, so it gets a copy of its own.
    std::string copy(bytes);
    KNyx file;
    file.Nyx7Support(true);
    if (!file.ProjectOpen(copy.data(), copy.size(), nullptr, false, false, &header))
        return {};
    KRecordTree tree;
    tree.form = file.IsEncrypted() ? eEncrypted : file.IsBinary() ? eBinary : eText;
    tree.version = file.GetFileVersionNumber();
    tree.parts.children.push_back(std::move(header.part));
    // Index 0 is the main section and the extension sections follow, hence the "<=". A section
    // that doesn't open ends the loop and those before it are kept.
    for (int i = 0; i <= file.ProjectGetExtensionSectionCount() && file.ProjectOpenSection(i); ++i) {
        tree.parts.children.push_back(ReadPart(file));
        file.ProjectCloseSection();
    }
    // GetMainSection takes part 1 without a test, so a header alone is no tree.
    return tree.parts.children.size() > 1 ? std::optional(std::move(tree)) : std::nullopt;
}

std::string KRecordTree::Write(int compressedSize) const
{
    // A file in memory can't have a header of its own making.
    const KTemporaryFolder folder;
    const std::string path = folder / "tree.nyx";
    KNyx file;
    file.Nyx7Support(true);
    file.ProjectCreateEmpty(path.c_str(), nullptr, version, form != eText, form == eEncrypted);
    file.CompressArrays(true);
    file.CompressMinimumSize(compressedSize);
    file.ProjectWrite_BeginFileHeader();
    file.ProjectWrite_BeginExtendedHeader();
    // ReadPart has taken these two out of the header, so they are written anew from the fields of
    // the tree.
    file.FieldWriteI("NYXVersion", version);
    file.FieldWriteI("EncryptionType", form == eEncrypted);
    WriteBlock(file, parts.children[0]);
    file.ProjectWrite_EndExtendedHeader();
    file.ProjectWrite_EndFileHeader();
    // The first section is open from the start, and further ones must be created. If that fails,
    // the rest of the parts is left out.
    for (size_t i = 1; i < parts.children.size() && (i == 1 || file.ProjectCreateExtensionSection(false));
         ++i) {
        WriteBlock(file, parts.children[i]);
        file.ProjectCloseSection();
    }
    // The file must be closed before its bytes are read back from the disk.
    file.ProjectClose();
    return (std::ostringstream() << std::ifstream(path, std::ios::binary).rdbuf()).str();
}
