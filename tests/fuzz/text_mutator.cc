// Changes a text by words, lines and XML elements. A changed byte mostly makes a file that is refused at
// once.

#include <algorithm>
#include <cstdint>
#include <random>
#include <string>

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maximumSize);

namespace
{

// clang-format off
constexpr const char* kNumbers[] = {
    "", "0", "1", "-1", "2", "3", "4", "-3", "16", "64", "90", "128", "256", "65536", "1000000", "0.5", "1e-30",
    "1e30", "1e308", "-1e308", "2147483647", "-2147483648", "4294967295", "9223372036854775807", "INF", "NaN"};
// clang-format on

struct KPiece
{
    size_t start, size;
};

/// What lies around a place, up to one of the ends on each side.
KPiece GetBetween(const std::string& text, size_t at, const char* ends)
{
    const size_t start = at == 0 ? 0 : text.find_last_of(ends, at - 1) + 1;
    return {start, std::min(text.find_first_of(ends, at), text.size()) - start};
}

/// The next element of an XML text, or else a few lines.
KPiece GetRecord(const std::string& text, size_t at, size_t lineCount)
{
    if (text.starts_with('<')) {
        const size_t start = text.find('<', at);
        int depth = 0;
        for (size_t tag = start, end; (end = text.find('>', tag)) != text.npos; tag = text.find('<', end)) {
            depth += text[tag + 1] == '/' ? -1 : text[end - 1] != '/';
            if (depth <= 0)
                return {start, depth < 0 ? 0 : end + 1 - start};
        }
    }
    KPiece lines = {GetBetween(text, at, "\n").start, 0};
    for (size_t end; lineCount-- > 0 && (end = text.find('\n', lines.start + lines.size)) != text.npos;)
        lines.size = end + 1 - lines.start;
    return lines;
}

} // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maximumSize, unsigned seed)
{
    std::mt19937 random(seed);
    if (random() % 5 == 0)
        return LLVMFuzzerMutate(data, size, maximumSize);

    std::string text(data, data + size);
    const auto anywhere = [&] { return random() % (text.size() + 1); };
    const auto wordAt = [&](size_t at) { return GetBetween(text, at, " \r\n\"<>/#="); };
    const auto copy = [&](KPiece piece) { return text.substr(piece.start, piece.size); };
    const auto replace = [&](KPiece piece, const std::string& by) {
        text.replace(piece.start, piece.size, by);
    };
    const auto record = [&] { return GetRecord(text, anywhere(), 1 + random() % 4); };
    // The value of an attribute takes that of another: ids and what refers to them.
    const auto value = [&] {
        return wordAt(std::min(text.find('"', text.find('=', anywhere()) + 1) + 2, text.size()));
    };
    do {
        switch (random() % 8) {
        case 0:
            replace(record(), "");
            break;
        case 1:
            replace({record().start, 0}, copy(record()));
            break;
        case 2: {
            const KPiece twice = record();
            replace({twice.start, 0}, copy(twice));
            break;
        }
        case 3:
            replace(wordAt(anywhere()), copy(wordAt(anywhere())));
            break;
        case 4:
            replace(value(), copy(value()));
            break;
        default:
            replace(wordAt(std::min(text.find_first_of("0123456789", anywhere()), text.size())),
                    kNumbers[random() % std::size(kNumbers)]);
        }
    } while (random() % 2);
    return text.size() <= maximumSize ? text.copy(reinterpret_cast<char*>(data), maximumSize) : size;
}
