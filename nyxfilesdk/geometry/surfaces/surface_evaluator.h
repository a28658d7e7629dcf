#pragma once

#include "nyxfilesdk/geometry/surfaces/patch.h"

#include <array>
#include <optional>
#include <span>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxWeightedMapping;

/// Samples a patch on a regular grid, row after row in the U direction. Control points and buffers have four
/// numbers for each point and stay the caller's; the fourth is neither read nor written. Normals are the V
/// tangent x the U tangent, and not of unit length.
///
/// A surface that can't be sampled, or that would have more than 2^24 samples, has point counts of 0, and
/// nothing is written.
class NYXSDK_API KNYXSurfaceEvaluator
{
public:
    virtual ~KNYXSurfaceEvaluator() = default;

    /// The mapping may be null; else it has room for the control points and the samples.
    virtual void Evaluate(KNyxWeightedMapping* mapping = nullptr);

    virtual void SetUClosed(int closed) { Edit(mU).isClosed = closed; }
    virtual void SetVClosed(int closed) { Edit(mV).isClosed = closed; }
    bool GetUClosed() const { return mU.isClosed; }
    bool GetVClosed() const { return mV.isClosed; }
    /// The samples from one control point of a patch to the next, or in one span of a NURBS.
    virtual void SetUStep(int divisions) { Edit(mU).step = GetUsableStep(divisions); }
    virtual void SetVStep(int divisions) { Edit(mV).step = GetUsableStep(divisions); }
    static int GetUsableStep(int divisions) { return divisions < 1 ? 4 : divisions; }

    // Whether one of the two outer columns, or rows, of control points lies at one place.
    virtual bool IsUStartDegenerate() { return ComputeDegenerateEdges()[eUStart]; }
    virtual bool IsUEndDegenerate() { return ComputeDegenerateEdges()[eUEnd]; }
    virtual bool IsVStartDegenerate() { return ComputeDegenerateEdges()[eVStart]; }
    virtual bool IsVEndDegenerate() { return ComputeDegenerateEdges()[eVEnd]; }

    virtual unsigned GetUPointCount() { return GetPointCounts().first; }
    virtual unsigned GetVPointCount() { return GetPointCounts().second; }
    // Either may be null.
    virtual void SetPointBuffer(double* points) { mPoints = points; }
    virtual void SetNormalBuffer(double* normals) { mNormals = normals; }
    /// Returns 0.
    virtual int SetControlPoints(const double* points, unsigned uCount, unsigned vCount);
    /// For what other kinds of surfaces need. Returns 0.
    virtual int SetData(int /*kind*/, double* /*data*/) { return 0; }

    // The basis. Row r of a matrix gives the weight of a piece's point r as the factors of t^3, t^2, t and 1.
    virtual void SetUCardinalTension(double tension) { SetCardinal(Edit(mU), tension); }
    virtual void SetVCardinalTension(double tension) { SetCardinal(Edit(mV), tension); }
    void SetUBasisMatrix(const double matrix[16]) { Edit(mU).SetMatrix(matrix); }
    void SetVBasisMatrix(const double matrix[16]) { Edit(mV).SetMatrix(matrix); }
    void SetUOrder(unsigned order) { Edit(mU).order = order; }
    void SetVOrder(unsigned order) { Edit(mV).order = order; }
    /// The control points from the start of one piece to that of the next.
    void SetUPatchStep(unsigned step) { Edit(mU).patchStep = step; }
    void SetVPatchStep(unsigned step) { Edit(mV).patchStep = step; }

    // ---- The steps of Evaluate

    virtual void BuildUBasisTable() { BuildSamples(mU, GetUPointCount()); }
    virtual void BuildVBasisTable() { BuildSamples(mV, GetVPointCount()); }
    // The directions are summed up one after the other, so there are no products to prepare.
    virtual void BuildBasisProducts() {}
    virtual void BuildUDerivativeProducts() {}
    virtual void BuildVDerivativeProducts() {}
    virtual void BuildRationalWeights() {}
    virtual void EvaluateGrid();
    /// The relations of a NURBS are not divided by their sum.
    virtual void FillWeightedMapping(KNyxWeightedMapping* mapping);
    /// Turns pointers into indices, and multiplies the weights by the extra ones, which may be null.
    virtual void GatherWeights(const double* base, const double* const points[16], int stride,
                               const double weights[16], const double* extra, double outWeights[16],
                               int outIndices[16]);
    /// Leaves out weights of 0.
    virtual void AddRelations(KNyxWeightedMapping* mapping, const double weights[16], const int indices[16],
                              int pointIndex);
    enum EEdge { eUStart, eUEnd, eVStart, eVEnd };
    std::array<bool, 4> ComputeDegenerateEdges() const;
    /// Gives all samples of a degenerate edge one normal, from the tangents beside it.
    void FixDegenerateNormals();

protected:
    struct KDirection
    {
        void SetMatrix(const double* values) { std::copy_n(values, 16, matrix.emplace().begin()); }
        void AddSample(size_t first, const double* weights, const double* derivatives);

        bool isClosed = false;
        unsigned order = 4;
        int step = 4;
        unsigned count = 0; // of control points
        // A patch
        unsigned patchStep = 1;
        std::optional<std::array<double, 16>> matrix;
        // A NURBS
        const double* knots = nullptr;
        std::optional<int> knotCount;
        // The samples: the first control point of each, and as many weights and derivatives as the order is
        std::vector<unsigned> firstPoints;
        std::vector<double> weights, derivatives;
    };

    KDirection& Edit(KDirection& direction)
    {
        mPointCounts.reset();
        return direction;
    }
    /// Without the last sample of an open direction; 0 when it can't be sampled.
    virtual uint64_t CountSteps(const KDirection& direction) const;
    virtual void AddSamples(KDirection& direction) const;

    KDirection mU, mV;
    const double* mWeights = nullptr; // of the control points; null stands for 1

private:
    struct KColumn;
    struct KSample;

    static void SetCardinal(KDirection& direction, double tension);
    std::pair<unsigned, unsigned> GetPointCounts();
    void BuildSamples(KDirection& direction, unsigned pointCount) const;
    size_t GetControlPoint(size_t u, size_t v) const { return v % mV.count * mU.count + u % mU.count; }
    void SumColumns(size_t row, size_t first, const double* weights, std::span<KColumn> columns) const;
    KSample SumRow(size_t column, const KColumn* columns) const;
    KSample GetSample(size_t row, size_t column, const double* weights) const;

    const double* mControlPoints = nullptr;
    double* mPoints = nullptr;
    double* mNormals = nullptr;
    std::optional<std::pair<unsigned, unsigned>> mPointCounts;
};

/// The same for a NURBS, of the orders 2 to 32.
class NYXSDK_API KNYXNURBSurfaceEvaluator : public KNYXSurfaceEvaluator
{
public:
    /// The kinds of SetData: one weight for each control point, and the knots. Others have no effect.
    enum EData { eWeights, eUKnots, eVKnots };
    int SetData(int kind, double* data) override;
    /// Without it a direction has the knots of an open one or, when it is closed, of a periodic one.
    void SetUKnotCount(int count) { Edit(mU).knotCount = count; }
    void SetVKnotCount(int count) { Edit(mV).knotCount = count; }

    unsigned WrapUIndex(unsigned i) const { return mU.count ? i % mU.count : i; }
    unsigned WrapVIndex(unsigned i) const { return mV.count ? i % mV.count : i; }
    double GetWeightAt(unsigned u, unsigned v) const { return mWeights ? mWeights[u + mU.count * v] : 1; }

    // The basis function of control point i
    static double NurbsBasis(double t, int i, int order, const double* knots);
    static double NurbsBasisDerivative(double t, int i, int order, const double* knots);
    /// The spans that are not empty. 0 for an order that can't be used, and for knots that fall or are not
    /// finite.
    static int CountSpans(const double* knots, int knotCount, int order);

protected:
    uint64_t CountSteps(const KDirection& direction) const override;
    void AddSamples(KDirection& direction) const override;

private:
    static int GetKnotCount(const KDirection& direction);
};

// The caller deletes what these make.

/// Has no basis yet.
NYXSDK_API KNYXSurfaceEvaluator* KNYXSurfaceEvaluatorCreate();
NYXSDK_API KNYXSurfaceEvaluator* NYXCreateGeneralUniformSurface(KNyxPatch::EPatchType uType,
                                                                KNyxPatch::EPatchType vType);
NYXSDK_API KNYXNURBSurfaceEvaluator* KNYXNURBSurfaceEvaluatorCreate(unsigned uOrder, unsigned vOrder);

constexpr int kMaxNurbsOrder = 32;

/// The span that holds t, which lies between the knots order - 1 and lastSpan + 1. The end belongs to the
/// last span that is not empty.
NYXSDK_API int FindKnotSpan(double t, const double* knots, int lastSpan, int order);
/// The basis functions that are not 0 in the span, from that of control point span - order + 1 on.
NYXSDK_API void ComputeBasisFunctions(double t, int span, const double* knots, int order, double* values,
                                      double* derivatives);

} // namespace nyxsdk_cm_infra
