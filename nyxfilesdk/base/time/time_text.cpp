/*
 * Writes a KTime as a timecode or as a count of frames and reads both forms back, with dashes for
 * the infinite times. GetTimeString and SetTimeString choose a printer or parser by the protocol,
 * the global one when none is given, and leave the arithmetic of the modes to GetTime, GetFrame
 * and SetTime. A detail from 1 to 6 sets how much is written; 5 marks a residual with a star and 6
 * spells it out.
 */
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/time/time_value.h"

#include <algorithm>
#include <climits>
#include <cstdarg>
#include <cstdio>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr size_t kTextSize = 27;    // what callers' buffers hold
constexpr size_t kLongestText = 18; // that is read

// Longer text is cut to 26 characters, and buffer must have room for kTextSize bytes whatever is
// printed.
__attribute__((format(printf, 2, 3))) void Print(char* buffer, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(buffer, kTextSize, format, arguments);
    va_end(arguments);
}

// Only the hour carries the sign, because GetTime rounds it down: one frame before 0 at 30 fps is
// "-01:59:59.29". The field is not written, as the residual already contains it.
void PrintTimecode(char* buffer, KTime time, int detail, KTime::ETimeMode mode, double frameRate)
{
    int64_t parts[6] = {};
    *buffer = 0;
    if (time.GetTime(parts[0], parts[1], parts[2], parts[3], parts[4], parts[5], mode, frameRate)) {
        bool isInfinite = time >= KTIME_PLUS_INFINITY || time <= KTIME_MINUS_INFINITY;
        int hour = int(parts[0]), minute = int(parts[1]), second = int(parts[2]), frame = int(parts[3]);
        int residual = int(parts[5]);
        if (detail == 1)
            Print(buffer, "%03d", hour);
        else if (detail == 2)
            Print(buffer, "%03d:%02d", hour, minute);
        else if (detail == 3)
            Print(buffer, "%03d:%02d:%02d", hour, minute, second);
        else if (detail == 4)
            Print(buffer, "%03d:%02d:%02d.%02d", hour, minute, second, frame);
        else if (detail == 5 && isInfinite)
            Print(buffer, "%s---:--:--.--", time < 0 ? "- " : "");
        else if (detail == 6 && isInfinite)
            Print(buffer, "%s---:--:--.-- (--)", time < 0 ? "- " : "");
        else if (detail == 5)
            Print(buffer, "%03d:%02d:%02d.%02d%s", hour, minute, second, frame, residual ? "*" : "");
        else if (detail == 6)
            Print(buffer, "%03d:%02d:%02d.%02d (%02d)", hour, minute, second, frame, residual);
    }
    // A negative hour or infinity already begins with a minus, so this matters when nothing was
    // printed, for an unknown mode or detail: the text is then "-".
    if (time < 0) {
        if (!*buffer)
            buffer[1] = 0;
        *buffer = '-';
    }
}

void PrintFrameCount(char* buffer, KTime time, int detail, KTime::ETimeMode mode, double frameRate)
{
    int64_t frame = time.GetFrame(true, mode, frameRate);
    // The residual counts up from the frame below while the count is cut towards 0, so -1.25
    // frames are written as "- 1 (75)". ParseFrameCount undoes this.
    int residual = int(time.GetResidual(mode, frameRate));
    // INT64_MIN has no positive counterpart, and negating it would overflow.
    long long count = frame == INT64_MIN ? INT64_MAX : frame < 0 ? -frame : frame;
    bool isNegative = time < 0;
    *buffer = 0;
    if (detail < 1 || detail > 6)
        return;
    if (time >= KTIME_PLUS_INFINITY || time <= KTIME_MINUS_INFINITY) {
        const char* sign = detail < 5 ? "" : isNegative ? "- " : "  ";
        Print(buffer, "%s---%s", sign, detail == 6 ? " (--)" : "");
    } else if (detail < 5) {
        Print(buffer, "%s%lld", isNegative ? "- " : "", count);
    } else if (detail == 5) {
        // At this detail a whole negative count has no space after its minus: "-12", but "- 12*"
        // with a residual.
        Print(buffer, "%s%lld%s", !isNegative ? "" : residual ? "- " : "-", count, residual ? "*" : "");
    } else {
        Print(buffer, "%s%lld (%02d)", isNegative ? "- " : "", count, residual);
    }
}

/// The infinite times are written as dashes, minus infinity with one more in front.
bool ParseInfinite(std::string_view text, KTime& time)
{
    text = Trimmed(text);
    bool isMinus = text.starts_with("- ");
    if (isMinus)
        text.remove_prefix(2);
    // Accepts the dashes of both protocols, "---" as well as "---:--:--.-- (--)", but no text with
    // a digit in it.
    if (!text.starts_with("---") || text.find_first_not_of("-:. ()") != text.npos)
        return false;
    time = isMinus ? KTIME_MINUS_INFINITY : KTIME_PLUS_INFINITY;
    return true;
}

int ParseInt(std::string_view text)
{
    int value = 0;
    ParseNumber(text, value);
    return value;
}

/// Hundredths of a frame, from the digits that follow a point: "5" is 50.
int ParseResidual(std::string_view text)
{
    int value = ParseInt(text);
    // Keeps the first two digits: "257" becomes 25.
    while (value < -99 || value > 99)
        value /= 10;
    return text.size() < 2 ? value * 10 : value;
}

void ParseTimecode(std::string_view text, KTime& time, KTime::ETimeMode mode, double frameRate)
{
    size_t bracket = std::min(text.find('('), text.size());
    int64_t residual = ParseInt(text.substr(std::min(bracket + 1, text.size())));

    // How many separators the text has tells which parts it has.
    auto colons = std::ranges::count_if(text, [](char c) { return c == ':' || c == ';'; });
    auto points = std::ranges::count(text, '.');
    KTokenWalker parts(text.substr(0, bracket), ":;.");
    // A part that is not there takes nothing from the walker, so these calls must stay in the
    // order of the text. "1:02.5" has one colon and one point: no hour, minute 1, second 2, frame
    // 5.
    auto next = [&parts](bool isThere) {
        std::string_view part;
        return isThere && parts.Next(part) ? part : std::string_view();
    };
    int hour = ParseInt(next(colons >= 2));
    int minute = ParseInt(next(colons >= 1));
    int second = ParseInt(next(colons >= 1 || !text.starts_with('.')));
    int frame = ParseInt(next(points >= 1));
    residual += ParseResidual(next(points >= 2));
    // The number in brackets and the one after a second point add up, and their sum may pass the
    // range of int.
    residual = std::clamp<int64_t>(residual, INT_MIN, INT_MAX);
    time.SetTime(hour, minute, second, frame, 0, int(residual), mode, frameRate);
}

/// Where the residual of a frame count begins; the text's end when it has none.
size_t FindResidual(std::string_view text)
{
    // A bracket goes before a point, wherever the two stand.
    size_t mark = text.find('(');
    return std::min(mark == text.npos ? text.find('.') : mark, text.size());
}

void ParseFrameCount(std::string_view text, KTime& time, KTime::ETimeMode mode, double frameRate)
{
    size_t mark = FindResidual(text);
    std::string_view rest = text.substr(std::min(mark + 1, text.size()));
    int residual = ParseResidual(rest.substr(0, rest.find_first_of("().")));

    int64_t count = 0;
    if (mark > 0) {
        std::string_view number = Trimmed(text.substr(0, mark));
        bool isNegative = number.starts_with('-');
        if (isNegative)
            number = Trimmed(number.substr(1));
        // A second sign after the minus, or a count that cannot be read, leaves the time as it
        // was.
        if ((isNegative && number.find_first_of("+-") == 0) || ParseNumber(number, count) == 0)
            return;
        if (isNegative) {
            count = -count;
            // In brackets, a residual counts up from the frame below.
            if (residual > 0)
                residual = text[mark] == '(' ? residual - 100 : -residual;
        }
    }
    // SetTime takes frames as an int, so a single frame is multiplied to allow for larger counts.
    KTime frame, fraction;
    frame.SetTime(0, 0, 0, 1, 0, mode, frameRate);
    fraction.SetTime(0, 0, 0, 0, 0, residual, mode, frameRate);
    time = frame * count + fraction;
}

} // namespace

char* KTime::GetTimeString(char* buffer, int detail, ETimeMode mode, ETimeProtocol protocol,
                           double frameRate) const
{
    if (protocol == eDefaultProtocol)
        protocol = GetGlobalTimeProtocol();
    // Whatever is not eTimecode is written as a frame count.
    auto print = protocol == eTimecode ? PrintTimecode : PrintFrameCount;
    print(buffer, *this, detail, mode, frameRate);
    return buffer;
}

void KTime::SetTimeString(const char* text, ETimeMode mode, ETimeProtocol protocol, double frameRate)
{
    std::string_view view = KString::ViewOf(text);
    // The infinite times must come before the limit on length: "- ---:--:--.-- (--)" has 19
    // characters. Other text that is empty or too long changes nothing.
    if (ParseInfinite(view, *this) || view.empty() || view.size() > kLongestText)
        return;
    // Resolved here so that frameRate counts when the global mode is the custom one; SetTime would
    // ignore it with eDefaultMode.
    if (mode == eDefaultMode)
        mode = GetGlobalTimeMode();
    if (protocol == eDefaultProtocol)
        protocol = GetGlobalTimeProtocol();
    if (protocol == eTimecode)
        ParseTimecode(view, *this, mode, frameRate);
    else
        ParseFrameCount(view, *this, mode, frameRate);
}

void KTime::SetTimeString(char* text, ETimeMode mode, ETimeProtocol protocol, double frameRate)
{
    // Without the cast this overload would call itself.
    SetTimeString(static_cast<const char*>(text), mode, protocol, frameRate);
    size_t length = KString::ViewOf(text).size();
    if (protocol == eDefaultProtocol)
        protocol = GetGlobalTimeProtocol();
    // Cuts the residual off the caller's own text, so "12.5" becomes "12". Without a residual this
    // only rewrites the closing zero.
    if (protocol != eTimecode && length > 0 && length <= kLongestText)
        text[FindResidual(text)] = 0;
}

} // namespace nyxsdk_cm_infra
