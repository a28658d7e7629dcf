/*
 * Writes and reads the records of NURBS surfaces, curves, trimmed surfaces and boundaries. Tables
 * of fields pair a name with a writer and a reader, and GeometryBody makes the bodies at the end
 * from them. The order of a table matters for reading: the Points field gathers order, form and
 * dimensions itself and makes the control points, and the knots and multiplicities behind it take
 * their lengths from those. Values that do not fit go to Expect, which records the fault and
 * leaves it to the caller whether to go on. Surfaces that ask for it are turned over while they
 * are written and turned back afterwards.
 */
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/nyxioplugins/native/records/geometry/geometry_records.h"

// NURBS curves and surfaces, and what trims them.

namespace nyxsdk_cm_infra
{
namespace
{

// Checks. What fails is read as far as it goes, and leaves an error. Points that are lost are damage; without
// the rest there is still a surface that can be used.

struct KFault
{
    KNyx::EError error;
    const char* text;
};

constexpr KFault kCurveForm = {KNyx::eInvalidData, "Type of nurbs curve unknown (invalid data)."};
constexpr KFault kSurfaceForm = {KNyx::eInvalidData, "Type of nurb unknown (invalid data)."};
// The one fault that Expect reports as damage. The others become notices.
constexpr KFault kPointCount = {KNyx::eCountError, "Control point definition error (wrong number of data)."};
constexpr KFault kWeight = {KNyx::eInvalidData,
                            "Weight of control point must be greater than 0 (invalid data)."};
constexpr KFault kCurveKnots = {KNyx::eInvalidData, "Knot vector definition error (wrong number of data)."};
constexpr KFault kUKnots = {KNyx::eCountError, "U knot vector definition error (wrong number of data)."};
constexpr KFault kVKnots = {KNyx::eCountError, "V knot vector definition error (wrong number of data)."};
constexpr KFault kUMultiplicity = {KNyx::eCountError,
                                   "Multiplicity U definition error (wrong number of data)."};
constexpr KFault kVMultiplicity = {KNyx::eCountError,
                                   "Multiplicity V definition error (wrong number of data)."};

// Hands isRight back, so that a caller can test and report in one expression. On false the fault
// is left twice, as the last error of the file and as eFileCorrupted in the reader. Nothing is
// thrown or undone here.
bool Expect(KRecordReader& in, bool isRight, const KFault& fault)
{
    if (!isRight) {
        in.GetFile().GetError().SetLastError(fault.error, fault.text);
        in.GetError().SetLastErrorID(KNyxReaderErrors::eFileCorrupted);
        // Faults are told apart by address, not by content. A copy of kPointCount would end as a
        // notice, so they are passed by reference all the way, also as template arguments.
        if (&fault == &kPointCount)
            in.ReportDamage("Points");
        else
            in.AddNotice(KString("\"") + in.mHead.name + "\": " + fault.text);
    }
    return isRight;
}

/// The case of the word does not count.
int ReadForm(KRecordReader& in, std::span<const KWord> forms, const KString& word, const KFault& fault)
{
    // The word that belongs to the result is compared with the given one again, so a result that
    // does not match it gives -1 and a fault.
    const int form = FindWord(forms, word, true);
    return Expect(in, EqualNoCase(GetWord(forms, form), word), fault) ? form : -1;
}

// The control points must exist already, and numbers must hold four values for each of them. Both
// callers see to that before they come here.
void ReadWeightedPoints(KRecordReader& in, KNyxGeometry& geometry, std::span<const double> numbers)
{
    SetControlPoints(geometry, numbers, true);
    bool areWeightsGood = true;
    // The weight is the fourth number of a point, so it stands at 3, 7, 11 and so on. The limit
    // lies a little above zero: 0.00001 fails, 0.00002 passes. However many weights are bad, there
    // is one report for the whole list, and the points stay as they were set.
    for (size_t i = 3; i < numbers.size(); i += 4)
        areWeightsGood &= numbers[i] > 0.00001;
    Expect(in, areWeightsGood, kWeight);
}

template <class T>
void WriteWeightedPoints(KRecordWriter& out, const char* name, T& geometry)
{
    // The last argument is true here as in ReadWeightedPoints, so both directions treat the
    // weights alike.
    WriteControlPoints(out, name, geometry, true);
}

/// An array of knots or multiplicities, whose length follows from the rest.
template <auto Get, auto GetCount, const KFault& Fault>
struct KVectorHelper
{
    template <class T>
    static void Write(KRecordWriter& out, const char* name, T& geometry)
    {
        const auto* numbers = std::invoke(Get, geometry);
        // The length comes from the geometry and not from the array. Without an array and with a
        // count of 8, eight zeros are written, so the record still has the length that Read asks
        // for.
        const size_t count = size_t(std::invoke(GetCount, geometry));
        // A host may have made the control points without their knots.
        const std::vector<std::remove_cvref_t<decltype(*numbers)>> zeros(numbers ? 0 : count);
        out.PutNumbers(name, numbers ? numbers : zeros.data(), count);
    }
    template <class T>
    static void Read(KRecordReader& in, const char* name, T& geometry)
    {
        using Number = std::remove_pointer_t<std::invoke_result_t<decltype(Get), T&>>;
        const std::span<const Number> numbers = in.GetNumbers<Number>(name);
        // Taken from the geometry as it stands now. The control points must have been made before,
        // or the numbers are measured against the wrong length.
        const size_t count = size_t(std::invoke(GetCount, geometry));
        // Spare numbers are accepted just for the vectors of double in a KNyxNurb of version 6.
        // With a count of 8 and 10 numbers, the first 8 are copied and the last 2 are dropped. Too
        // few numbers are a fault in any version, and then the vector keeps what it held.
        const bool mayHaveMore =
            std::is_same_v<T, KNyxNurb> && std::is_same_v<Number, double> && in.Is(eVersion6);
        if (!Expect(in, numbers.size() == count || (mayHaveMore && numbers.size() > count), Fault))
            return;
        if (Number* vector = std::invoke(Get, geometry)) // none without a grid
            std::ranges::copy(numbers.first(count), vector);
    }
};
template <auto Get, auto GetCount, const KFault& Fault>
constexpr KAccessMaker<KVectorHelper<Get, GetCount, Fault>> Vector()
{
    return {};
}

/// Knots are made for any order, so a damaged one must not ask for billions. A sound one is at most the count
/// of points.
int LimitOrder(int order, int pointCount) { return std::clamp(order, 0, std::max(pointCount, 255)); }

// Surfaces

constexpr KWord kSurfaceForms[] = {
    {KNurbsKnots::eOpen, "Open"}, {KNurbsKnots::ePeriodic, "Periodic"}, {KNurbsKnots::eClosed, "Closed"}};

// U comes before V, as ReadGrid expects it.
template <class T>
void WriteForms(KRecordWriter& out, const char* name, T& grid)
{
    out.Put(name, GetWord(kSurfaceForms, grid.GetNurbUType()), GetWord(kSurfaceForms, grid.GetNurbVType()));
}

/// Orders, forms and dimensions belong to the call that makes the control points.
template <class T>
void ReadGrid(KRecordReader& in, const char* name, T& grid)
{
    // Stays 0 when the record has no NurbVersion. Such a record is then treated below like one of
    // version 100.
    int version = 0;
    in.Get("NurbVersion", version);
    // These hold when the record has no Form at all.
    int forms[2] = {KNurbsKnots::ePeriodic, KNurbsKnots::ePeriodic};
    if (KString words[2]; in.Get("Form", words[0], words[1])) {
        for (int i = 0; i < 2; ++i) {
            forms[i] = ReadForm(in, kSurfaceForms, words[i], kSurfaceForm);
            // The first version of the older class called periodic surfaces closed.
            if (std::is_same_v<T, KNyxNurb> && version <= 100 && !in.Is(eVersion6) &&
                forms[i] == KNurbsKnots::eClosed)
                forms[i] = KNurbsKnots::ePeriodic;
        }
    }
    int uCount = 0, vCount = 0;
    const bool hasDimensions = in.Get("Dimensions", uCount, vCount);
    const std::span<const double> numbers = in.GetNumbers<double>(name);
    // Rounded down, since it serves just as a bound for the order and for the dimensions. 81
    // numbers give 20 here, and the comparison at the end still rejects them. With 20 points an
    // order of 4 stays 4, while 2000000000 is cut to 255 and -3 becomes 0.
    const int givenCount = int(numbers.size() / 4);
    if (int u, v; in.Get(std::is_same_v<T, KNyxNurb> ? "NurbOrder" : "NurbsSurfaceOrder", u, v))
        grid.SetOrder(unsigned(LimitOrder(u, givenCount)), unsigned(LimitOrder(v, givenCount)));
    // The orders have been set by now, as they must be before the points are made. If the
    // dimensions are missing or not plausible, no points are made, and the grid keeps the count
    // that it had for the comparison below.
    if (hasDimensions && IsGridPlausible(in, uCount, vCount, size_t(givenCount)))
        grid.InitControlPoints(uCount, KNurbsKnots::EForm(forms[0]), vCount, KNurbsKnots::EForm(forms[1]));
    // A grid of 4 by 5 points needs exactly 80 numbers. With any other length the whole list is
    // reported as damage and none of it is set.
    if (Expect(in, numbers.size() == 4 * size_t(grid.GetControlPointsCount()), kPointCount))
        ReadWeightedPoints(in, grid, numbers);
}

/// The early layout has the first one, unless that has no word for the form.
void WriteNurbVersion(KRecordWriter& out, const char* name, KNyxNurb& nurb)
{
    // ReadGrid turns "Closed" into periodic for version 100 and below. A surface that is closed in
    // even one direction therefore needs 200, or it would come back as periodic.
    const bool isClosed =
        nurb.GetNurbUType() == KNurbsKnots::eClosed || nurb.GetNurbVType() == KNurbsKnots::eClosed;
    out.Put(name, out.Is(eEarly5) && !isClosed ? 100 : 200);
}

// clang-format off
constexpr KField<KNyxNurb> kNurbFields[] = {
    {"NurbVersion",    {WriteNurbVersion}},
    {"SurfaceDisplay", Values<SetDisplay<KNyxNurb>, &KNyxNurb::GetSurfaceMode, &KNyxNurb::GetUStep, &KNyxNurb::GetVStep>()},
    {"NurbOrder",      Values<nullptr, &KNyxNurb::GetUOrder, &KNyxNurb::GetVOrder>()},
    {"Dimensions",     Values<nullptr, &KNyxNurb::GetUCount, &KNyxNurb::GetVCount>()},
    {"Step",           Values<&KNyxNurb::SetStep, &KNyxNurb::GetUStep, &KNyxNurb::GetVStep>()},
    {"Form",           {WriteForms}},
    {"Points",         {WriteWeightedPoints, ReadGrid}},
    {"Step",           {nullptr, CheckSteps<KNyxNurb>}},
    {"MultiplicityU",  Vector<&KNyxNurb::GetUMultiplicityVector, &KNyxNurb::GetUCount, kUMultiplicity>()},
    {"MultiplicityV",  Vector<&KNyxNurb::GetVMultiplicityVector, &KNyxNurb::GetVCount, kVMultiplicity>()},
    {"KnotVectorU",    Vector<&KNyxNurb::GetUKnotVector, &KNyxNurb::GetUKnotCount, kUKnots>()},
    {"KnotVectorV",    Vector<&KNyxNurb::GetVKnotVector, &KNyxNurb::GetVKnotCount, kVKnots>()},
    {"Layer",          Layers()},
};

// Order, Dimensions and Form have no reader of their own, because ReadGrid fetches them when
// Points is read. Step stands twice: it is written and set by the first entry, and CheckSteps
// looks at it after Points has had its turn. The table of KNyxNurb is built the same way and has
// multiplicities in addition.
constexpr KField<KNyxNurbsSurface> kNurbsSurfaceFields[] = {
    {"Type",                Values<nullptr, &KNyxNurbsSurface::GetTypeName>()},
    {"NurbsSurfaceVersion", Constant<100>()},
    {"SurfaceDisplay",      Values<SetDisplay<KNyxNurbsSurface>, &KNyxNurbsSurface::GetSurfaceMode, &KNyxNurbsSurface::GetUStep, &KNyxNurbsSurface::GetVStep>()},
    {"NurbsSurfaceOrder",   Values<nullptr, &KNyxNurbsSurface::GetUOrder, &KNyxNurbsSurface::GetVOrder>()},
    {"Dimensions",          Values<nullptr, &KNyxNurbsSurface::GetUCount, &KNyxNurbsSurface::GetVCount>()},
    {"Step",                Values<&KNyxNurbsSurface::SetStep, &KNyxNurbsSurface::GetUStep, &KNyxNurbsSurface::GetVStep>()},
    {"Form",                {WriteForms}},
    {"Points",              {WriteWeightedPoints, ReadGrid}},
    {"Step",                {nullptr, CheckSteps<KNyxNurbsSurface>}},
    {"KnotVectorU",         Vector<&KNyxNurbsSurface::GetUKnotVector, &KNyxNurbsSurface::GetUKnotCount, kUKnots>()},
    {"KnotVectorV",         Vector<&KNyxNurbsSurface::GetVKnotVector, &KNyxNurbsSurface::GetVKnotCount, kVKnots>()},
    {"Layer",               Layers()},
    {"FlipNormals",         ValueOr<false, &KNyxNurbsSurface::SetFlipNormals, &KNyxNurbsSurface::GetFlipNormals>()},
    {kProperties,           ReadOnly(Properties())}, // some files have a second block
};
// clang-format on

/// Turns a surface over while it is written, if that is wanted.
class KExchangedUV
{
public:
    // Without a wish for the exchange the pointer is null, and the whole object does nothing. The
    // counts are noted before the exchange, because that may give points to shapes that have none.
    explicit KExchangedUV(KNyxNurbsGrid& grid) : mGrid(grid.GetApplyFlipUV() ? &grid : nullptr)
    {
        ForEachShape(
            [this](int, const KNyxShape& shape) { mPointCounts.push_back(shape.GetControlPointsCount()); });
        Exchange();
    }
    // The destructor of a copy would exchange once more and leave the surface turned over.
    KExchangedUV(const KExchangedUV&) = delete;
    KExchangedUV& operator=(const KExchangedUV&) = delete;
    // A second exchange undoes the first, so the object has to live until the last field is
    // written. Counts are matched to shapes by position alone, which is why they are put back only
    // if there are as many shapes as before.
    ~KExchangedUV()
    {
        Exchange();
        // Those that lacked points have got them. A host may have ended some meanwhile.
        if (mGrid && size_t(mGrid->GetShapeCount()) != mPointCounts.size())
            return;
        ForEachShape(
            [this](int i, KNyxShape& shape) { shape.SetControlPointCount(mPointCounts[size_t(i)]); });
    }

private:
    void ForEachShape(auto function)
    {
        for (int i = 0; mGrid && i < mGrid->GetShapeCount(); ++i) {
            // Loaded anew for each shape and held during the call, as the function asks for the
            // points of the shape or changes their count.
            const KLoadedContent content(*mGrid->GetShape(i));
            function(i, *mGrid->GetShape(i));
        }
    }
    void Exchange()
    {
        if (mGrid)
            mGrid->ExchangeUV();
    }

    // Not owned, and it must outlive this object. Null when nothing is to be exchanged.
    KNyxNurbsGrid* mGrid;
    // In the order of GetShape. Stays empty without a grid.
    std::vector<int> mPointCounts; // of the shapes
};

// Keeps the body that GeometryBody makes and replaces just its write by one that loads and
// exchanges first. The lambda captures nothing, so it calls GeometryBody again to reach the write
// that it replaces.
template <const auto& Fields>
constexpr KRecordBody GridBody()
{
    KRecordBody body = GeometryBody<Fields>();
    body.write = [](KRecordWriter& out, KNyxObject& object) {
        // Declared before the exchange and so ended after it. The surface is turned back while
        // this still stands.
        const KLoadedContent content(object);
        // The cast is not checked, so a body made here fits only classes derived from
        // KNyxNurbsGrid.
        const KExchangedUV exchanged(static_cast<KNyxNurbsGrid&>(object));
        GeometryBody<Fields>().write(out, object);
    };
    return body;
}

// Curves

constexpr KWord kCurveForms[] = {{KNyxNurbsCurve::eOpen, "Open"},
                                 {KNyxNurbsCurve::eClosed, "Closed"},
                                 {KNyxNurbsCurve::ePeriodic, "Periodic"}};

using KCurveKnots = KVectorHelper<&KNyxNurbsCurve::GetKnotVector, &KNyxNurbsCurve::GetKnotCount, kCurveKnots>;

// Does the reading for several fields at once, because each step needs those before it: the number
// of points limits the order, and the count of knots follows when order, form and points are set.
// An unknown form or a broken list of points ends it early, and then neither points nor knots are
// set.
void ReadCurve(KRecordReader& in, const char* name, KNyxNurbsCurve& curve)
{
    const std::span<const double> numbers = in.GetNumbers<double>(name);
    if (int order; in.Get("Order", order))
        curve.SetOrder(LimitOrder(order, int(numbers.size() / 4)));
    // A curve without a Form is open, while a surface without one is periodic.
    int form = KNyxNurbsCurve::eOpen;
    if (KString word; in.Get("Form", word)) {
        form = ReadForm(in, kCurveForms, word, kCurveForm);
        if (form == -1)
            return;
    }
    // 32 numbers make 8 points, and 30 leave a rest of 2 and are damage. An empty list passes and
    // asks for 0 points.
    if (!Expect(in, numbers.size() % 4 == 0, kPointCount))
        return;
    curve.InitControlPoints(int(numbers.size() / 4), KNyxNurbsCurve::EType(form));
    ReadWeightedPoints(in, curve, numbers);
    KCurveKnots::Read(in, "KnotVector", curve);
}

void ReadRegions(KRecordReader& in, const char*, KNyxTrimNurbsSurface&)
{
    // Boundaries and the surface arrive by connections, so the regions have to wait for those. The
    // id is copied now, since mHead may describe another record by then. The object is looked up
    // again instead of being held, and nothing happens if it is gone or of another class.
    in.AfterConnections([&in, id = in.mHead.id] {
        if (auto* surface = KNyxCast<KNyxTrimNurbsSurface>(in.FindObject(id)))
            surface->RebuildRegions();
    });
}

// clang-format off
constexpr KField<KNyxNurbsCurve> kNurbsCurveFields[] = {
    {"Layer",            {KLayersHelper::Write}},
    {"Type",             Values<nullptr, &KNyxNurbsCurve::GetTypeName>()},
    {"NurbsCurveVersion", Constant<100>()},
    {"Order",            Values<nullptr, &KNyxNurbsCurve::GetOrder>()},
    {"Dimension",        Values<&KNyxNurbsCurve::SetDimension, &KNyxNurbsCurve::GetDimension>()},
    {"Form",             Values<nullptr, [](const KNyxNurbsCurve& curve) { return GetWord(kCurveForms, curve.GetType()); }>()},
    {"Rational",         Values<nullptr, &KNyxNurbsCurve::IsRational>()},
    {"Points",           {WriteWeightedPoints, ReadCurve}},
    {"KnotVector",       {KCurveKnots::Write}},
    {"Layer",            {nullptr, KLayersHelper::Read}}, // when there are points for the shapes
    {kProperties,        ReadOnly(Properties())},
};

// What trims surfaces. Curves, boundaries and the surface itself are connected.

constexpr KField<KNyxTrimNurbsSurface> kTrimNurbsSurfaceFields[] = {
    {"TrimmedNurbVersion", Constant<100>()},
    {"Type",               Values<nullptr, &KNyxTrimNurbsSurface::GetTypeName>()},
    {"FlipNormals",        Values<&KNyxTrimNurbsSurface::SetFlipNormals, &KNyxTrimNurbsSurface::GetFlipNormals>()},
    {"Layer",              Layers()},
    {"Regions",            {nullptr, ReadRegions}}, // no record: they follow from the boundaries
};

constexpr KField<KNyxBoundary> kBoundaryFields[] = {
    {"Layer",           Layers()},
    {"Type",            Values<nullptr, &KNyxBoundary::GetTypeName>()},
    {"BoundaryVersion", Constant<100>()},
    {kProperties,       Properties(), 0, eVersion7}, // once more
};
// clang-format on

bool HasCurves(const KNyxBoundary& boundary) { return boundary.GetCurveCount() > 0; }

// Looks at the first boundary alone. That one may be missing, so it is tested before its curves
// are counted. A surface whose first boundary has no curves does not count as trimmed.
bool IsTrimmed(const KNyxTrimNurbsSurface& surface)
{
    const KNyxBoundary* boundary = surface.GetBoundary(0);
    return surface.GetNurbsSurface() && boundary && HasCurves(*boundary);
}

} // namespace

// Being constinit, these bodies are complete before any code runs, so the initialization of other
// globals can rely on them.
constinit const KRecordBody kNurbBody = GridBody<kNurbFields>();
constinit const KRecordBody kNurbsSurfaceBody = GridBody<kNurbsSurfaceFields>();
constinit const KRecordBody kNurbsCurveBody = GeometryBody<kNurbsCurveFields>();
constinit const KRecordBody kTrimNurbsSurfaceBody = GeometryBody<kTrimNurbsSurfaceFields, IsTrimmed>();
constinit const KRecordBody kBoundaryBody = GeometryBody<kBoundaryFields, HasCurves>();

} // namespace nyxsdk_cm_infra
