#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// A value of a record, with the code of its type as in field_value.h.
struct KTreeValue
{
    static KTreeValue Text(std::string text) { return {'S', std::move(text), {}}; }
    static KTreeValue Number(char code, long double number) { return {code, "", {number}}; }

    bool IsText() const { return code == 'S' || code == 'R'; }
    bool IsArray() const { return code >= 'a'; }
    bool operator==(const KTreeValue&) const = default;

    char code = 'S';
    std::string text;
    std::vector<long double> numbers; // holds those of every type exactly
};

struct KTreeRecord
{
    /// The first child of that name, which is added when there is none.
    KTreeRecord& Need(std::string_view childName);

    std::string name;
    std::vector<KTreeValue> values = {};
    std::vector<KTreeRecord> children = {};
    bool hasBlock = false; // also an empty one
};

/// All records of a field file, free of offsets, compression and cipher: to be changed at will.
struct KRecordTree
{
    enum EForm { eBinary, eText, eEncrypted };

    /// Nothing when the bytes don't open as a field file. Of a text file the types of values are guessed.
    static std::optional<KRecordTree> Read(std::string_view bytes);
    /// Arrays of at least so many bytes are compressed.
    std::string Write(int compressedSize = 64) const;

    KTreeRecord& GetMainSection() { return parts.children[1]; }

    EForm form = eBinary;
    int version = 7000;
    KTreeRecord parts; // the header, then the sections
};
