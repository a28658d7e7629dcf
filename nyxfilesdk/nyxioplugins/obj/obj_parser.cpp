/*
 * Walks the lines once from first to last and acts on the keyword of each. NextLine sets the
 * keyword and the rest, the Read methods fill the shared content, and the Set and Use methods
 * change the state that later faces and surfaces take on. Indices are resolved at once against the
 * lists as they stand, so a face can only use entries from lines above it. Surfaces go to a
 * callback in the middle of the walk, while faces wait in the content for the caller.
 */
#include "nyxfilesdk/nyxioplugins/obj/obj_parser.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"
#include "nyxfilesdk/nyxioplugins/obj/material_library.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_geometry.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_text.h"

#include <unordered_set>

// From the lines of a file to the lists of KObjContent. A face joins the run before it as long as group,
// smoothing group and material stay the same. Damaged faces are left out: the message counts them, and names
// what scenes have no place for.

namespace nyxsdk_cm_infra
{

namespace
{

/// A corner as the file has it: from 1, or back from the last one read. 0 stands for none.
struct KIndexGroup
{
    int64_t point, uv, normal;
};

/// Takes "1", "1/2", "1//3" or "1/2/3" off the text. False at its end, and at a comment.
inline bool TakeCorner(std::string_view& text, KIndexGroup& corner)
{
    const char* next = text.data();
    const char* const end = next + text.size();
    while (next != end && IsAsciiSpace(*next))
        ++next;
    if (next == end || *next == '#')
        return false;

    // Most are one plain number.
    const char* const begin = next;
    uint64_t plain = 0;
    for (; next != end && IsAsciiDigit(*next); ++next)
        plain = plain * 10 + uint64_t(*next - '0');
    // The subtraction is unsigned, so a run of no digits wraps to a huge number and fails the test
    // too. One to 18 digits pass, which fit into int64_t. Signs, slashes and longer runs, whose
    // sum may have wrapped, are read again below from the start of the corner.
    if (unsigned(next - begin) - 1 < 18 && (next == end || IsAsciiSpace(*next))) {
        corner = {int64_t(plain), 0, 0};
        text = {next, end};
        return true;
    }
    next = begin;

    auto isInCorner = [&] { return next != end && !IsAsciiSpace(*next) && *next != '#'; };
    auto takeIndex = [&] {
        const bool isNegative = next != end && *next == '-';
        next += isNegative || (next != end && *next == '+');
        const char* const first = next;
        uint64_t index = 0;
        for (; next != end && IsAsciiDigit(*next); ++next)
            index = index * 10 + uint64_t(*next - '0');
        // Lies beyond any count that an int can hold, so ConvertIndex gives -1 for it with either
        // sign. A wrapped sum could hit a real entry.
        if (next - first > 18) [[unlikely]]
            index = INT64_MAX;
        // Passes over the rest of a damaged index, so that "1.5/2" reads like "1/2".
        while (isInCorner() && *next != '/')
            [[unlikely]]++ next;
        return isNegative ? -int64_t(index) : int64_t(index);
    };
    bool skipsUV = false;
    auto takeSlashes = [&] {
        const char* const first = next;
        while (next != end && *next == '/')
            ++next;
        skipsUV |= next - first > 1;
        return next != first;
    };
    takeSlashes();
    corner = {takeIndex(), 0, 0};
    if (takeSlashes()) {
        corner.uv = takeIndex();
        if (takeSlashes())
            corner.normal = takeIndex();
        while (takeSlashes())
            takeIndex();
    }
    // For "1//3" both slashes came off as one run, so the 3 was taken as uv. It moves on to
    // normal, and uv becomes 0 for none.
    if (skipsUV)
        corner.normal = std::exchange(corner.uv, 0);
    text = {next, end};
    return true;
}

/// The place in a list that has this count so far; -1 for none.
int ConvertIndex(int64_t index, int count)
{
    // With a count of 8, both 8 and -1 give place 7. 0 gives -1, 9 gives 8 and -9 gives -1; the
    // cast makes negative places huge, so one comparison refuses all three.
    const int64_t place = index < 0 ? count + index : index - 1;
    return uint64_t(place) < uint64_t(count) ? int(place) : -1;
}

class KObjParser
{
public:
    KObjParser(KLineReader& lines, KObjContent& content, KObjMaterials& materials,
               const KObjSurfaceHandler& addSurface, KString& message)
        : mLines(lines), mContent(content), mMaterials(materials), mAddSurface(addSurface), mMessage(message)
    {}
    bool Parse();

private:
    enum ESurfaceType { eNoType, eBSpline, eOtherType };

    bool NextLine();
    std::string_view JoinLines(std::string_view line);
    bool NextLineOfBlock() { return NextLine() && mKeyword != "end"; }
    bool Fail(std::string_view reason);

    bool ReadVector();
    void ReadFace();
    KObjRun& GetRun();
    void NoteLoss(int64_t& count, int64_t added);
    /// Tells each kind once.
    void NoteUnsupported(std::string_view kind);
    bool ReadOtherLine();
    void UseMaterial();
    void SetGroup();
    void SetSmoothingGroup();
    void SetSurfaceType();
    bool ReadSurface();

    KLineReader& mLines;
    KObjContent& mContent;
    KObjMaterials& mMaterials;
    const KObjSurfaceHandler& mAddSurface;
    KString& mMessage;

    // Views into the reader's line or into mJoined. The next NextLine replaces them, so what is
    // needed longer must be copied before.
    std::string_view mKeyword, mRest;
    std::string mJoined;

    // What holds for the faces and surfaces that follow
    std::string mGroup = "default";
    int mSmoothingGroup = 0;
    int mMaterial = -1;
    KObjMesh* mMesh = nullptr; // of that group, once a face has asked for it
    ESurfaceType mSurfaceType = eNoType;
    bool mIsRational = false;
    int mDegrees[2] = {};

    std::unordered_set<std::string> mUnsupported, mMissingMaterials;
    bool mHasColors = false;
    int64_t mLostFaces = 0, mLostCorners = 0, mFirstLoss = 0;
};

bool KObjParser::Parse()
{
    while (NextLine()) {
        if (mKeyword == "f")
            ReadFace();
        else if (!(mKeyword == "v" || mKeyword == "vt" || mKeyword == "vn" || mKeyword == "vp"
                       ? ReadVector()
                       : ReadOtherLine()))
            return false;
    }
    // NextLine returns false for a failed reader as well as at the end, so the two are told apart
    // here.
    if (mLines.HasFailed())
        return Fail("this is no text, or can't be read");
    if (mHasColors)
        NoteUnsupported("colors of vertices");
    // GetRun makes a group before its face is checked. A file whose faces were all dropped
    // therefore counts as having geometry, and gets only the message about losses.
    const bool hasGeometry = !mContent.groups.empty() || mSurfaceType != eNoType;
    if (!hasGeometry && mContent.points.GetCount() > 0)
        NoteUnsupported("points without faces");
    else if (!hasGeometry)
        mMessage += "The file has no geometry\n";
    if (mFirstLoss > 0)
        mMessage += KString("Dropped ") + mLostFaces + " invalid face(s) and " + mLostCorners +
                    " corner(s) without a vertex, the first in line " + mFirstLoss + "\n";
    return true;
}

/// Passes over blank lines and comments.
bool KObjParser::NextLine()
{
    while (mLines.Next(mRest)) {
        mRest = Trimmed(mRest);
        if (mRest.ends_with('\\')) [[unlikely]]
            mRest = JoinLines(mRest);
        mKeyword = TakeWord(mRest);
        if (!mKeyword.empty() && mKeyword[0] != '#')
            return !mLines.HasFailed();
    }
    return false;
}

/// A backslash at the end continues a line, but never a comment.
std::string_view KObjParser::JoinLines(std::string_view line)
{
    mJoined = line;
    while (mJoined.ends_with('\\') && line.find('#') == line.npos) {
        // A blank takes the place of the backslash to keep the words apart: "f 1 2\" and "3" give
        // "f 1 2 3".
        mJoined.back() = ' ';
        if (mLines.Next(line))
            mJoined += line;
        else
            line = {};
        // Blanks behind a backslash would hide it from the test of the loop.
        while (!mJoined.empty() && IsAsciiSpace(mJoined.back()))
            mJoined.pop_back();
    }
    return mJoined;
}

bool KObjParser::Fail(std::string_view reason)
{
    mMessage += KString("Line ") + mLines.GetLineNumber() + ": " + reason + "\n";
    return false;
}

// Points and normals need three numbers, the other kinds one. Missing numbers stay 0, so "vt 0.5"
// gives (0.5, 0). A "vp" line is checked but not stored.
bool KObjParser::ReadVector()
{
    double numbers[6] = {};
    const size_t count = ParseNumbers(mRest, numbers);
    const char kind = mKeyword.back();
    if (count < (kind == 'v' || kind == 'n' ? 3 : 1))
        return Fail("too few numbers");
    if (kind == 'v') {
        // Six numbers are a position and a color, which is only noted. "v 1 2 3 0.5" gets 0.5 as
        // its fourth coordinate, "v 1 2 3 1 0 0" gets 1.
        const bool hasColor = count == std::size(numbers);
        mHasColors |= hasColor;
        mContent.points.Add({numbers[0], numbers[1], numbers[2], count > 3 && !hasColor ? numbers[3] : 1});
    } else if (kind == 'n') {
        mContent.normals.Add({numbers[0], numbers[1], numbers[2], 0});
    } else if (kind == 't') {
        mContent.uvs.Add({numbers[0], numbers[1]});
    }
    return true;
}

// Adds the corners straight to the file's lists and cuts them back to run.end if the face is
// refused. A corner whose point is 0 or unreadable spoils the whole face; one whose point doesn't
// exist is only left out. With 3 points, "f 1 2 99 3" has a count of 4, keeps 3 corners and notes
// one as lost.
void KObjParser::ReadFace()
{
    KObjContent& file = mContent;
    KObjRun& run = GetRun();
    int64_t count = 0;
    bool isValid = true;
    for (KIndexGroup corner; TakeCorner(mRest, corner); ++count) {
        isValid &= corner.point != 0;
        const int point = ConvertIndex(corner.point, file.points.GetCount());
        if (point < 0)
            continue;
        // The corner itself is added last, so the count is still the place that it will get.
        if (corner.uv != 0)
            file.cornerUVs.Set(file.corners.GetCount(), ConvertIndex(corner.uv, file.uvs.GetCount()));
        if (corner.normal != 0)
            file.cornerNormals.Set(file.corners.GetCount(),
                                   ConvertIndex(corner.normal, file.normals.GetCount()));
        file.corners.Add(point);
    }

    const int end = file.corners.GetCount();
    if (!isValid || count < 3 || end == run.end) {
        file.corners.Cut(run.end);
        file.cornerUVs.Cut(run.end);
        file.cornerNormals.Cut(run.end);
        // GetRun made this run for the refused face alone. The reference dies with it, so the cuts
        // that read run.end must come first.
        if (run.faceCount == 0)
            mMesh->runs.pop_back();
        return NoteLoss(mLostFaces, 1);
    }
    if (end - run.end < count)
        NoteLoss(mLostCorners, count - (end - run.end));
    // The complement marks the last corner of a face. Places are never negative, so 7 becomes -8
    // and can't be taken for a point.
    file.corners[end - 1] = ~file.corners[end - 1];
    run.end = end;
    ++run.faceCount;
}

// A run is one unbroken stretch of corners. If faces of another group came in between, its end is
// no longer the count of corners, and a group that is taken up again gets a new run.
KObjRun& KObjParser::GetRun()
{
    if (!mMesh)
        mMesh = &mContent.groups[mGroup];
    std::vector<KObjRun>& runs = mMesh->runs;
    const int next = mContent.corners.GetCount();
    if (runs.empty() || runs.back().end != next || runs.back().smoothingGroup != mSmoothingGroup ||
        runs.back().material != mMaterial)
        runs.push_back({mSmoothingGroup, mMaterial, next, next, 0});
    return runs.back();
}

void KObjParser::NoteLoss(int64_t& count, int64_t added)
{
    count += added;
    if (mFirstLoss == 0)
        mFirstLoss = mLines.GetLineNumber();
}

bool KObjParser::ReadOtherLine()
{
    constexpr size_t kLongestKeyword = 20;
    KMemoryReserve::Checkpoint();
    // TakeWord leaves the blanks before the rest. Names of materials and groups are taken whole
    // from here, inner blanks included.
    mRest = Trimmed(mRest);
    if (mKeyword == "surf")
        return ReadSurface();
    if (mKeyword == "usemtl") {
        UseMaterial();
    } else if (mKeyword == "g") {
        SetGroup();
    } else if (mKeyword == "s") {
        SetSmoothingGroup();
    } else if (mKeyword == "mtllib") {
        if (!mMaterials.OpenLibrary(mRest))
            mMessage += "Unable to load material library\n";
    } else if (mKeyword == "cstype") {
        SetSurfaceType();
    } else if (mKeyword == "deg") {
        // A single number sets the u degree only; v keeps its former value.
        ParseNumbers(mRest, mDegrees);
    } else if (mKeyword == "curv" || mKeyword == "curv2") {
        // Must come before the loop, which replaces the keyword.
        NoteUnsupported(mKeyword);
        while (NextLineOfBlock()) {
        }
    } else if (mKeyword != "o" && mKeyword != "mg" && mKeyword != "bmat" && mKeyword != "step") {
        NoteUnsupported(mKeyword.substr(0, kLongestKeyword));
    }
    return true;
}

void KObjParser::NoteUnsupported(std::string_view kind)
{
    if (const auto [text, isNew] = mUnsupported.emplace(kind); isNew)
        mMessage += KString("Object not supported : ") + text->c_str() + "\n";
}

// An unknown name sets a negative index, so the faces that follow get no material instead of the
// former one. An empty name changes nothing.
void KObjParser::UseMaterial()
{
    if (mRest.empty())
        return;
    mMaterial = mMaterials.Find(mRest);
    if (mMaterial < 0 && mMissingMaterials.emplace(mRest).second)
        mMessage += KString("Unable to read material \"") + mRest + "\" in .mtl file\n";
}

void KObjParser::SetGroup()
{
    mGroup = mRest.empty() ? "default" : mRest;
    if (const size_t blank = mGroup.find(' '); blank != mGroup.npos)
        mGroup[blank] = '_';
    mMesh = nullptr;
}

// "s 0" and "s off" both give 0. Any other word leaves the group as it was.
void KObjParser::SetSmoothingGroup()
{
    if (!ParseNumber(mRest, mSmoothingGroup) && TakeWord(mRest) == "off")
        mSmoothingGroup = 0;
}

void KObjParser::SetSurfaceType()
{
    std::string_view type = TakeWord(mRest);
    if (type == "rat") {
        mIsRational = true;
        type = TakeWord(mRest);
    }
    if (type == "bspline")
        mSurfaceType = eBSpline;
    else if (type == "bmatrix" || type == "bezier" || type == "cardinal" || type == "taylor")
        mSurfaceType = eOtherType;
}

bool KObjParser::ReadSurface()
{
    if (mSurfaceType == eNoType)
        return Fail("a surface without a \"cstype\" line before it");
    // Kept for the message, since reading the block moves the line number on.
    const int64_t firstLine = mLines.GetLineNumber();
    KObjSurf surface{{mDegrees[0], mDegrees[1]}, mMaterial};
    for (int i = 0; i < 4; ++i) // the range of the parameters
        TakeWord(mRest);
    for (KIndexGroup corner; TakeCorner(mRest, corner) && corner.point != 0;) {
        if (const int point = ConvertIndex(corner.point, mContent.points.GetCount()); point >= 0)
            surface.points.push_back(point);
    }
    while (NextLineOfBlock()) {
        const std::string_view direction = TakeWord(mRest).substr(0, 1);
        if (mKeyword != "parm" || (direction != "u" && direction != "v"))
            continue;
        double knot = 0; // a word that is no number repeats the one before
        for (std::string_view word; !(word = TakeWord(mRest)).empty() && word[0] != '#';) {
            ParseNumber(word, knot);
            // Place 0 is u and 1 is v, as in the degrees. Several "parm" lines of one direction
            // add to the same list.
            surface.knots[direction == "v"].push_back(knot);
        }
    }

    const bool isSupported = mSurfaceType == eBSpline && mIsRational;
    if (!isSupported)
        NoteUnsupported("surf that is no rational B-spline");
    else if (!surface.IsComplete())
        mMessage +=
            KString("Dropped the surface in line ") + firstLine + ": it lacks control points or knots\n";
    // The surface lives only until ReadSurface returns, so the handler must use it during the
    // call. It is called for a dropped surface too, with null.
    mAddSurface(isSupported && surface.IsComplete() ? &surface : nullptr, mGroup);
    return true;
}

} // namespace

bool ParseObj(KLineReader& lines, KObjContent& content, KObjMaterials& materials,
              const KObjSurfaceHandler& addSurface, KString& message)
{
    return KObjParser(lines, content, materials, addSurface, message).Parse();
}

} // namespace nyxsdk_cm_infra
