/*
 * Turns a grid of control points into sampled points and normals and, on request, into relations
 * that tell how much a control point counts in a sample. The create functions and setters describe
 * both directions; points, weights and knots are kept as pointers to the caller's arrays, which
 * have to last through Evaluate. GetPointCounts decides whether the grid can be sampled at all,
 * and impossible input ends in 0 samples. Patches get their weights from a matrix and NURBS from
 * knots, each with its own CountSteps and AddSamples, while the summing is shared.
 */
#include "nyxfilesdk/geometry/surfaces/surface_evaluator.h"

#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/math/geometry.h"

// Samples of patches and NURBS surfaces. The basis functions of each direction are worked out once for all
// samples; the grid then goes row by row, with the control points of the row already summed.

namespace nyxsdk_cm_infra
{

namespace
{

// Limits the steps of one direction as well as the samples of the whole grid.
constexpr uint64_t kMaxSampleCount = 1 << 24;
constexpr double kTolerance = 1e-8; // of spans and of lines of control points

// Each four numbers of the matrix are one control point's cubic in t, highest power first: the
// linear rows {0, 0, -1, 1} and {0, 0, 1, 0} are 1 - t and t. The next piece begins patchStep
// points later, so Bezier pieces of 4 points with step 3 share an end point.
struct KBasis
{
    unsigned order, patchStep;
    double matrix[16];
};

// clang-format off
constexpr KBasis kBases[] = { // by EPatchType
    {4, 3, {-1, 3, -3, 1,                  3, -6, 3, 0,          -3, 3, 0, 0,               1, 0, 0, 0}},
    {3, 2, {0, 1, -2, 1,                   0, -2, 2, 0,          0, 1, 0, 0,                0, 0, 0, 0}},
    {4, 1, {-0.5, 1, -0.5, 0,              1.5, -2.5, 0, 1,      -1.5, 2, 0.5, 0,           0.5, -0.5, 0, 0}},
    {4, 1, {-1. / 6, 0.5, -0.5, 1. / 6,    0.5, -1, 0, 2. / 3,   -0.5, 0.5, 0.5, 1. / 6,    1. / 6, 0, 0, 0}},
    {2, 1, {0, 0, -1, 1,                   0, 0, 1, 0,           0, 0, 0, 0,                0, 0, 0, 0}},
};
// clang-format on

void Write(double* buffer, size_t index, const KgVector& v)
{
    // A null buffer means that this output isn't wanted.
    if (buffer)
        KgeVectorSet(buffer + 4 * index, v.x, v.y, v.z);
}

// CountSpans and AddSamples have to use the same test, or the counted spans and the sampled ones
// would differ.
bool IsSpan(const double* knots, int span) { return knots[span + 1] - knots[span] > kTolerance; }

/// The value and the derivative of one basis function.
std::pair<double, double> GetBasisFunction(double t, int i, int order, const double* knots)
{
    order = std::max(order, 1);
    // Written as a negation so that a NaN is turned away too.
    if (!(t >= knots[i] && t < knots[i + order]))
        return {0, 0};
    // Its own knots, with the ends repeated for the neighbours that are computed along with it
    std::vector<double> own(3 * size_t(order) - 1), values(order), derivatives(order);
    // The function's order + 1 knots go to own[order - 1] and on, with order - 1 copies of the end
    // knots on each side. For order 4, own[0] to own[3] are knots[i] and own[7] to own[10] are
    // knots[i + 4].
    for (int j = 0; j < int(own.size()); ++j)
        own[j] = knots[i + std::clamp(j - order + 1, 0, order)];
    const int span = FindKnotSpan(t, own.data(), 2 * order - 2, order);
    ComputeBasisFunctions(t, span, own.data(), order, values.data(), derivatives.data());
    // The results begin with function span - order + 1 of own, and the wanted one is function
    // order - 1. With order 4 and span 4 that is values[2].
    return {values[2 * order - 2 - span], derivatives[2 * order - 2 - span]};
}

} // namespace

// Setting up

KNYXSurfaceEvaluator* KNYXSurfaceEvaluatorCreate() { return new KNYXSurfaceEvaluator; }

// A type outside the table sets nothing for its direction. The cast to size_t makes negative
// values huge, so one comparison covers both ends.
KNYXSurfaceEvaluator* NYXCreateGeneralUniformSurface(KNyxPatch::EPatchType uType, KNyxPatch::EPatchType vType)
{
    auto* evaluator = new KNYXSurfaceEvaluator;
    if (size_t(uType) < std::size(kBases)) {
        evaluator->SetUBasisMatrix(kBases[uType].matrix);
        evaluator->SetUOrder(kBases[uType].order);
        evaluator->SetUPatchStep(kBases[uType].patchStep);
    }
    if (size_t(vType) < std::size(kBases)) {
        evaluator->SetVBasisMatrix(kBases[vType].matrix);
        evaluator->SetVOrder(kBases[vType].order);
        evaluator->SetVPatchStep(kBases[vType].patchStep);
    }
    return evaluator;
}

void KNYXSurfaceEvaluator::SetCardinal(KDirection& direction, double tension)
{
    // The four weights add up to 1 for every t, and a piece runs from its second control point to
    // its third. Tension 1 gives s = 0.5 and with it the cardinal matrix of kBases.
    const double s = tension / 2;
    direction.matrix = {-s, 2 * s, -s, 0, 2 - s, s - 3, 0, 1, s - 2, 3 - 2 * s, s, 0, s, -s, 0, 0};
    direction.order = 4;
    direction.patchStep = 1;
}

int KNYXSurfaceEvaluator::SetControlPoints(const double* points, unsigned uCount, unsigned vCount)
{
    mControlPoints = points;
    Edit(mU).count = uCount;
    Edit(mV).count = vCount;
    return 0;
}

// The samples of a direction

std::pair<unsigned, unsigned> KNYXSurfaceEvaluator::GetPointCounts()
{
    // Both counts become 0 together, so a grid never has samples in just one direction.
    if (!mPointCounts) {
        auto countPoints = [&](const KDirection& direction) -> uint64_t {
            uint64_t steps = direction.count > 0 ? CountSteps(direction) : 0;
            // An open direction has one more sample than steps, for its end; on a closed one the
            // end is the start again. Too many steps become 0 already here, which keeps u * v
            // below from overflowing.
            return steps == 0 || steps > kMaxSampleCount ? 0 : steps + !direction.isClosed;
        };
        const uint64_t u = countPoints(mU);
        const uint64_t v = countPoints(mV);
        const bool isPossible = mControlPoints && u * v > 0 && u * v <= kMaxSampleCount;
        mPointCounts.emplace(isPossible ? u : 0, isPossible ? v : 0);
    }
    return *mPointCounts;
}

uint64_t KNYXSurfaceEvaluator::CountSteps(const KDirection& d) const
{
    // The matrix holds four control points, hence the highest order. An open direction needs one
    // full piece, which also keeps count - order from going below 0.
    if (!d.matrix || d.order < 2 || d.order > 4 || d.patchStep == 0 || (!d.isClosed && d.count < d.order))
        return 0;
    // Points that don't fill another piece are left out. An open Bezier direction with 7 or 8
    // points has 2 pieces, and with step 5 that makes 2 * 3 * 5 = 30 steps.
    const uint64_t pieces = d.isClosed ? d.count / d.patchStep : (d.count - d.order) / d.patchStep + 1;
    return pieces * d.patchStep * uint64_t(d.step);
}

void KNYXSurfaceEvaluator::BuildSamples(KDirection& direction, unsigned pointCount) const
{
    direction.firstPoints.clear();
    direction.weights.clear();
    direction.derivatives.clear();
    // The count has to come from GetPointCounts: above 0, it implies that step and patchStep
    // aren't 0, and AddSamples divides by their product.
    if (pointCount > 0)
        AddSamples(direction);
}

void KNYXSurfaceEvaluator::KDirection::AddSample(size_t first, const double* newWeights,
                                                 const double* newDerivatives)
{
    // The remainder keeps each start below count, as EvaluateGrid needs for its index into the
    // columns. The weights of sample k begin at k * order.
    firstPoints.push_back(unsigned(first % count));
    weights.insert(weights.end(), newWeights, newWeights + order);
    derivatives.insert(derivatives.end(), newDerivatives, newDerivatives + order);
}

void KNYXSurfaceEvaluator::AddSamples(KDirection& direction) const
{
    const size_t perPiece = size_t(direction.step) * direction.patchStep;
    const size_t pieces = CountSteps(direction) / perPiece;
    for (size_t piece = 0; piece < pieces; ++piece) {
        // The end of a piece is the start of the next, so t = 1 is sampled only at the end of an
        // open direction.
        const bool hasEnd = piece + 1 == pieces && !direction.isClosed;
        for (size_t i = 0; i < perPiece + hasEnd; ++i) {
            const double t = double(i) / double(perPiece);
            double weights[4], derivatives[4];
            for (int point = 0; point < 4; ++point) {
                const double* m = direction.matrix->data() + 4 * point;
                weights[point] = ((m[0] * t + m[1]) * t + m[2]) * t + m[3];
                // The derivative by t times half the distance between samples: with perPiece 15
                // the factor is 1 / 30. It affects the length of the tangents, not their
                // direction.
                derivatives[point] = ((3 * m[0] * t + 2 * m[1]) * t + m[2]) * (0.5 / double(perPiece));
            }
            direction.AddSample(piece * direction.patchStep, weights, derivatives);
        }
    }
}

// The grid

/// A column of control points at the V of a row of samples: x, y and z times the weight, and the weight.
struct KNYXSurfaceEvaluator::KColumn
{
    double value[4];
    double derivative[4];
};

struct KNYXSurfaceEvaluator::KSample
{
    KgVector point, uTangent, vTangent;
    bool hasWeight; // else the rest is of no use
};

void KNYXSurfaceEvaluator::SumColumns(size_t row, size_t first, const double* weights,
                                      std::span<KColumn> columns) const
{
    for (size_t u = first; KColumn & column : columns) {
        column = {};
        for (size_t i = 0; i < mV.order; ++i) {
            const size_t index = GetControlPoint(u, mV.firstPoints[row] + i);
            const double* point = mControlPoints + 4 * index;
            const double weight = weights ? weights[index] : 1;
            // With coordinates already multiplied by the weight, both directions can be summed
            // before the one division in SumRow.
            const double term[4] = {point[0] * weight, point[1] * weight, point[2] * weight, weight};
            for (int axis = 0; axis < 4; ++axis) {
                column.value[axis] += mV.weights[row * mV.order + i] * term[axis];
                column.derivative[axis] += mV.derivatives[row * mV.order + i] * term[axis];
            }
        }
        ++u;
    }
}

/// The columns begin with the sample's first one.
KNYXSurfaceEvaluator::KSample KNYXSurfaceEvaluator::SumRow(size_t column, const KColumn* columns) const
{
    const double* weights = &mU.weights[column * mU.order];
    const double* derivatives = &mU.derivatives[column * mU.order];
    double sum[4] = {}, byU[4] = {}, byV[4] = {};
    for (size_t i = 0; i < mU.order; ++i) {
        for (int axis = 0; axis < 4; ++axis) {
            sum[axis] += weights[i] * columns[i].value[axis];
            byU[axis] += derivatives[i] * columns[i].value[axis];
            byV[axis] += weights[i] * columns[i].derivative[axis];
        }
    }
    auto getXYZ = [](const double* v) { return KgVector(v[0], v[1], v[2]); };
    if (!mWeights) // a host's matrix need not give weights that add up to 1
        return {getXYZ(sum), getXYZ(byU), getXYZ(byV), true};
    // The tangents follow the quotient rule. For x, a sum of 6 with weight 2 gives the point 3; a
    // derivative of 5 with weight derivative 1 then gives (5 - 3 * 1) / 2 = 1.
    const KgVector point = getXYZ(sum) / sum[3];
    const double scale = 1 / sum[3];
    return {point, (getXYZ(byU) - point * byU[3]) * scale, (getXYZ(byV) - point * byV[3]) * scale,
            sum[3] != 0};
}

/// One sample on its own. Where the weights add up to 0, it is taken with the weights 1.
KNYXSurfaceEvaluator::KSample KNYXSurfaceEvaluator::GetSample(size_t row, size_t column,
                                                              const double* weights) const
{
    KColumn columns[kMaxNurbsOrder];
    SumColumns(row, mU.firstPoints[column], weights, {columns, mU.order});
    const KSample sample = SumRow(column, columns);
    // The second call passes null weights, so it can't repeat itself again.
    return sample.hasWeight || !weights ? sample : GetSample(row, column, nullptr);
}

void KNYXSurfaceEvaluator::Evaluate(KNyxWeightedMapping* mapping)
{
    // EvaluateGrid and FillWeightedMapping read the sample tables of both directions, so the build
    // steps come first.
    BuildUBasisTable();
    BuildVBasisTable();
    BuildBasisProducts();
    BuildUDerivativeProducts();
    BuildVDerivativeProducts();
    BuildRationalWeights();
    EvaluateGrid();
    if (mapping)
        FillWeightedMapping(mapping);
}

void KNYXSurfaceEvaluator::EvaluateGrid()
{
    if (mU.firstPoints.empty() || mV.firstPoints.empty())
        return;
    // Starts stay below count, so SumRow finds its columns side by side without wrapping: with 6
    // points and order 4, start 5 reads columns 5 to 8 of 10.
    std::vector<KColumn> columns(size_t(mU.count) + mU.order); // the first ones again behind the last
    size_t index = 0;
    for (size_t row = 0; row < mV.firstPoints.size(); ++row) {
        // The sums along V are the same for a whole row, which leaves only the U terms for each
        // sample.
        SumColumns(row, 0, mWeights, columns);
        for (size_t column = 0; column < mU.firstPoints.size(); ++column, ++index) {
            KSample sample = SumRow(column, &columns[mU.firstPoints[column]]);
            if (!sample.hasWeight)
                sample = GetSample(row, column, nullptr);
            Write(mPoints, index, sample.point);
            Write(mNormals, index, sample.vTangent * sample.uTangent);
        }
    }
    FixDegenerateNormals();
}

std::array<bool, 4> KNYXSurfaceEvaluator::ComputeDegenerateEdges() const
{
    // A line collapses when the way along its points is shorter than the tolerance on each axis. A
    // NaN fails the comparison and counts as not collapsed.
    auto collapses = [&](bool isColumn, size_t line) {
        if (!mControlPoints || line >= (isColumn ? mU : mV).count)
            return false;
        auto get = [&](size_t i) {
            return mControlPoints + 4 * (isColumn ? GetControlPoint(line, i) : GetControlPoint(i, line));
        };
        for (int axis = 0; axis < 3; ++axis) {
            double length = 0;
            for (size_t i = 1; i < (isColumn ? mV : mU).count; ++i)
                length += std::abs(get(i)[axis] - get(i - 1)[axis]);
            if (!(length < kTolerance))
                return false;
        }
        return true;
    };
    // The outermost line or its neighbour is enough. With a single line, count - 2 wraps to the
    // largest size_t and fails the range check, and the + 1 wraps on to 0, the line that exists.
    auto either = [&](bool isColumn, size_t line) {
        return collapses(isColumn, line) || collapses(isColumn, line + 1);
    };
    return {either(true, 0), either(true, size_t(mU.count) - 2), either(false, 0),
            either(false, size_t(mV.count) - 2)};
}

void KNYXSurfaceEvaluator::FixDegenerateNormals()
{
    const size_t width = mU.firstPoints.size();
    const size_t height = mV.firstPoints.size();
    if (width < 2 || height < 2)
        return;
    struct KEdge
    {
        // The tangent along a collapsed edge can vanish, so it is taken one sample further in, and
        // the other one at the edge's first sample. With width 5 and height 3, the last row takes
        // U from sample 5 and V from sample 10, then writes 10 to 14.
        size_t uTangentAt, vTangentAt, first, stride, count; // of samples
    };
    const size_t lastRow = (height - 1) * width;
    // clang-format off
    const KEdge edges[] = { // by EEdge
        {0,               1,         0,         width, height},
        {width - 1,       width - 2, width - 1, width, height},
        {width,           0,         0,         1,     width},
        {lastRow - width, lastRow,   lastRow,   1,     width},
    };
    // clang-format on
    auto get = [&](size_t sample) { return GetSample(sample / width, sample % width, mWeights); };
    // The flags have the order of the table, so edge moves on for each flag, set or not. A corner
    // of two degenerate edges ends up with the normal of the later one.
    for (const KEdge* edge = edges; bool isDegenerate : ComputeDegenerateEdges()) {
        if (isDegenerate) {
            // The factors stand in the same order as in EvaluateGrid; swapped, the normal would
            // point the other way.
            const KgVector normal = get(edge->vTangentAt).vTangent * get(edge->uTangentAt).uTangent;
            for (size_t i = 0; i < edge->count; ++i)
                Write(mNormals, edge->first + i * edge->stride, normal);
        }
        ++edge;
    }
}

// Relations

void KNYXSurfaceEvaluator::FillWeightedMapping(KNyxWeightedMapping* mapping)
{
    // Rounded up to the batches of 16 that GatherWeights takes: 3 * 3 = 9 terms get 16 places, 4 *
    // 5 = 20 get 32. Places left over keep product 0, which AddRelations skips.
    const size_t size = (size_t(mU.order) * mV.order + 15) / 16 * 16;
    if (mU.firstPoints.empty())
        return;
    std::vector<const double*> points(size, mControlPoints);
    std::vector<double> products(size), pointWeights(size);
    // Counts in the same order as index in EvaluateGrid, so relations and points agree on the
    // number of a sample.
    int sample = 0;
    for (size_t row = 0; row < mV.firstPoints.size(); ++row) {
        for (size_t column = 0; column < mU.firstPoints.size(); ++column, ++sample) {
            double sum = 0;
            for (size_t v = 0, term = 0; v < mV.order; ++v) {
                for (size_t u = 0; u < mU.order; ++u, ++term) {
                    const size_t point = GetControlPoint(mU.firstPoints[column] + u, mV.firstPoints[row] + v);
                    points[term] = mControlPoints + 4 * point;
                    products[term] = mU.weights[column * mU.order + u] * mV.weights[row * mV.order + v];
                    pointWeights[term] = mWeights ? mWeights[point] : 1;
                    sum += products[term] * pointWeights[term];
                }
            }
            for (size_t term = 0; term < size; term += 16) {
                double weights[16];
                int indices[16];
                // Where the weighted terms add up to 0, the weights of the points are left out, as
                // EvaluateGrid does for such a sample.
                GatherWeights(mControlPoints, &points[term], 4, &products[term],
                              sum != 0 ? &pointWeights[term] : nullptr, weights, indices);
                AddRelations(mapping, weights, indices, sample);
            }
        }
    }
}

void KNYXSurfaceEvaluator::GatherWeights(const double* base, const double* const points[16], int stride,
                                         const double weights[16], const double* extra, double outWeights[16],
                                         int outIndices[16])
{
    for (int i = 0; i < 16; ++i) {
        // The distance from base in strides: a point 8 doubles further on, with stride 4, has
        // index 2.
        outIndices[i] = int((points[i] - base) / stride);
        outWeights[i] = weights[i] * (extra ? extra[i] : 1);
    }
}

void KNYXSurfaceEvaluator::AddRelations(KNyxWeightedMapping* mapping, const double weights[16],
                                        const int indices[16], int pointIndex)
{
    for (int i = 0; i < 16; ++i) {
        if (weights[i] != 0)
            mapping->Add(indices[i], pointIndex, weights[i]);
    }
}

// NURBS

int FindKnotSpan(double t, const double* knots, int lastSpan, int order)
{
    // Finds a span from order - 1 to lastSpan; a t on an inner knot belongs to the span that
    // begins there. From the end knot on, it is the span before the first knot of that value. For
    // order 3, lastSpan 3 and knots 0, 0, 0, 1, 2, 2, 2, both t = 1 and t = 2 give 3.
    const double* begin = knots + order;
    const double* end = knots + lastSpan + 1;
    return int((t < *end ? std::upper_bound(begin, end, t) : std::lower_bound(begin, end, *end)) - knots) - 1;
}

// Fills in functions span - order + 1 to span, in place and degree by degree. It reads knots[span
// - order + 2] to knots[span + order - 1], which have to exist. Order 2, span 1, knots 0, 0, 1, 1
// and t = 0.25 give the values 0.75 and 0.25 and the derivatives -1 and 1.
void ComputeBasisFunctions(double t, int span, const double* knots, int order, double* values,
                           double* derivatives)
{
    // Each degree hands a share of every function on to the one before it.
    values[order - 1] = 1;
    derivatives[order - 1] = 0;
    for (int degree = 1; degree < order; ++degree) {
        values[order - 1 - degree] = derivatives[order - 1 - degree] = 0;
        for (int i = order - degree; i < order; ++i) {
            const double* own = knots + span - order + 1 + i;
            const double length = own[degree] - own[0];
            // Where the knots coincide, the whole share goes to the function before, without a
            // division by 0.
            const double kept = length != 0 ? (t - own[0]) / length : 0;
            const double slope = length != 0 ? values[i] / length : 0;
            // Entry i - 1 needs the old entry i, so it is always updated first.
            derivatives[i - 1] += (1 - kept) * derivatives[i] - slope;
            derivatives[i] = kept * derivatives[i] + slope;
            values[i - 1] += (1 - kept) * values[i];
            values[i] *= kept;
        }
    }
}

KNYXNURBSurfaceEvaluator* KNYXNURBSurfaceEvaluatorCreate(unsigned uOrder, unsigned vOrder)
{
    auto* evaluator = new KNYXNURBSurfaceEvaluator;
    evaluator->SetUOrder(uOrder);
    evaluator->SetVOrder(vOrder);
    return evaluator;
}

int KNYXNURBSurfaceEvaluator::SetData(int kind, double* data)
{
    // Any other kind changes nothing and returns 0 as well.
    if (kind == eWeights)
        mWeights = data;
    else if (kind == eUKnots || kind == eVKnots)
        Edit(kind == eUKnots ? mU : mV).knots = data;
    return 0;
}

double KNYXNURBSurfaceEvaluator::NurbsBasis(double t, int i, int order, const double* knots)
{
    // A t on the function's last knot gives 0, even at the end of the surface: order 2, i = 1 and
    // knots 0, 0, 1, 1 give 0 at t = 1.
    return GetBasisFunction(t, i, order, knots).first;
}

double KNYXNURBSurfaceEvaluator::NurbsBasisDerivative(double t, int i, int order, const double* knots)
{
    return GetBasisFunction(t, i, order, knots).second;
}

int KNYXNURBSurfaceEvaluator::CountSpans(const double* knots, int knotCount, int order)
{
    // Fewer than 2 * order knots enclose no span with all its functions. As the loop demands
    // ascending knots, finite ends mean that those between are finite too.
    if (!knots || order < 2 || order > kMaxNurbsOrder || knotCount < 2 * order ||
        !std::isfinite(knots[knotCount - 1] - knots[0]))
        return 0;
    int count = 0;
    for (int i = 0; i + 1 < knotCount; ++i) {
        if (!(knots[i] <= knots[i + 1]))
            return 0;
        // Only the spans that have all their functions count: order 3 with knots 0, 0, 0, 1, 2, 2,
        // 2 has two. The loop visits the others just to check their order.
        count += i >= order - 1 && i < knotCount - order && IsSpan(knots, i);
    }
    return count;
}

int KNYXNURBSurfaceEvaluator::GetKnotCount(const KDirection& d)
{
    // Without a count of its own, a direction with 5 points and order 4 has 9 knots when open and
    // 12 when closed, enough for one span per control point.
    return d.knotCount.value_or(int(d.count + d.order + (d.isClosed ? d.order - 1 : 0)));
}

uint64_t KNYXNURBSurfaceEvaluator::CountSteps(const KDirection& d) const
{
    return uint64_t(CountSpans(d.knots, GetKnotCount(d), int(d.order))) * uint64_t(d.step);
}

void KNYXNURBSurfaceEvaluator::AddSamples(KDirection& direction) const
{
    const double* knots = direction.knots;
    const int order = int(direction.order);
    int spansLeft = CountSpans(knots, GetKnotCount(direction), order);
    // CountSpans applied the same test from the same first span, so the loop ends before it runs
    // out of knots.
    for (int span = order - 1; spansLeft > 0; ++span) {
        if (!IsSpan(knots, span))
            continue;
        const bool hasEnd = --spansLeft == 0 && !direction.isClosed;
        for (int i = 0; i < direction.step + hasEnd; ++i) {
            // At the end, lerp gives exactly knots[span + 1]. The span is passed on and not
            // searched for, so this t still counts to the last span.
            const double t = std::lerp(knots[span], knots[span + 1], double(i) / direction.step);
            double weights[kMaxNurbsOrder], derivatives[kMaxNurbsOrder];
            ComputeBasisFunctions(t, span, knots, order, weights, derivatives);
            direction.AddSample(size_t(span - order + 1), weights, derivatives);
        }
    }
}

} // namespace nyxsdk_cm_infra
