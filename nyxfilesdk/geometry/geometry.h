#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/geometry/geometry_base.h"
#include "nyxfilesdk/math/matrix.h"

#include <string>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

class KNyxGeometryWeightedMap;
class KNyxShape;

/// Base of everything with a surface or a curve that a node can carry. Beside its control points it has
/// deformers, shapes to blend into, and a pivot.
class NYXSDK_API KNyxGeometry : public KNyxGeometryBase
{
    NYX_OBJECT_CLASS(KNyxGeometry, KNyxGeometryBase)

public:
    enum EError {
        eNoError = -1,
        eIndexOutOfRange,
        eNullParameter,
        eMaterialNotFound,
        eMaterialAlreadyAdded,
        eTextureNotFound,
        eTextureAlreadyAdded,
        eShapeAlreadyAdded,
        eInvalidShapeName,
        eShapeNameInUse,
        eNoShapeCurve,
    };

    /// How programs display a surface: a number that files carry.
    enum ESurfaceMode : int { eDefaultSurfaceMode = 4 };

    // ---- Deformers: connected objects, in their order

    /// Returns the deformer's index, -1 when it can't be added.
    int AddDeformer(KNyxDeformer* deformer);
    /// The deformer lives on.
    KNyxDeformer* RemoveDeformer(int index);
    int GetDeformerCount() const;
    KNyxDeformer* GetDeformer(int index) const;
    // Those of one type; KNyxDeformer::eUnidentified stands for all.
    int GetDeformerCount(KNyxDeformer::EDeformerType type) const;
    KNyxDeformer* GetDeformer(int index, KNyxDeformer::EDeformerType type) const;

    // ---- Shapes. Each has a name of its own and an animatable property of that name, its channel, which
    // holds how much of the shape is blended in. Channels exist as soon as the geometry belongs to a node.

    /// Returns the shape's index, -1 when it is refused. The name given here stays and is what files hold,
    /// not that of the shape as an object.
    virtual int AddShape(KNyxShape* shape, const char* shapeName);
    /// Forgets the shapes; they live on, and so do the channels.
    virtual void ClearShape();
    virtual int GetShapeCount() const { return mShapes.GetCount(); }
    virtual const KNyxShape* GetShape(int index) const;
    virtual KNyxShape* GetShape(int index);
    virtual const char* GetShapeName(int index) const;

    /// The channel's curve in a take, or in the scene's current one. Null when there is none.
    virtual KFCurve* GetShapeChannel(int index, bool createAsNeeded = false, const char* takeName = nullptr);
    virtual KFCurve* GetShapeChannel(const char* shapeName, bool createAsNeeded = false,
                                     const char* takeName = nullptr);
    // The channel's value without animation. There is none to set before the geometry belongs to a node.
    void SetDefaultShape(int index, double percent);
    void SetDefaultShape(const char* shapeName, double percent);
    double GetDefaultShape(int index) const;
    double GetDefaultShape(const char* shapeName) const;

    void CreateShapeChannelProperties(const KString& shapeName);
    /// Gives the channel a curve in the take.
    bool AddShapeChannel(const KString& takeName, int shapeIndex);
    /// Removes the curve's keys.
    bool RemoveShapeChannel(const KString& takeName, int shapeIndex);

    // Old files keep a shape's curve under another name: "Shape 01 (Shape)" or "Smile (Shape)".
    static KString CreateShapeChannelName(int shapeIndex);
    static KString CreateShapeChannelName(const KString& shapeName);
    /// Moves curves that a reader found under their old names to where they belong.
    void CleanShapeChannels(const KString& takeName);
    void CleanShapeChannel(const KString& takeName, int shapeIndex);
    // A writer of old files converts each take, writes, and reverts each take.
    void ConvertShapeNamesToV5Format(const KString& takeName);
    void ConvertShapeNamesToV5Format(const KString& takeName, int shapeIndex);
    void RevertShapeNamesToV6Format(const KString& takeName);
    void RevertShapeNamesToV6Format(const KString& takeName, int shapeIndex);
    void ClearTemporaryShapeNames();

    // ---- Pivot: a transform that still has to be applied to the points; the identity at first. Native files
    // hold the points with it. Apply one that mirrors a mesh before: only that turns the polygons over.

    KNyxXMatrix& GetPivot(KNyxXMatrix& pivot) const;
    void SetPivot(const KNyxXMatrix& pivot);
    /// Transforms points, shapes and normals. The pivot stays.
    void ApplyPivot();

    // ---- How the control points of this geometry come from another one's, or another one's from these

    KNyxGeometryWeightedMap* GetSourceGeometryWeightedMap() const;
    int GetDestinationGeometryWeightedMapCount() const;
    KNyxGeometryWeightedMap* GetDestinationGeometryWeightedMap(int index) const;

    // ---- The object

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Copies layers, points, deformers, shapes, pivot, properties and takes. Copied shapes end with the
    /// copy.
    KNyxGeometry& operator=(const KNyxGeometry& other);
    // What these replace is destroyed, unless another geometry has it too.
    void CopyDeformers(const KNyxGeometry* source);
    void CopyShapes(const KNyxGeometry* source);
    void CopyPivot(const KNyxGeometry* source);
    void SetNode(KNyxNode& node) override;

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxGeometry(KNyxSdkManager& manager, const char* name);
    ~KNyxGeometry() override;
    void Destruct(bool recursive, bool dependents) override;

private:
    friend class KNyxShape;
    friend class KNyxGeometryConverter;

    /// The names of a shape while a file of an old version is written.
    struct KOldShapeNames
    {
        KString name;
        KString oldName;
        KString channelName;
    };

    enum EShapes { eAllShapes, eCopiedShapes };

    void Fail(EError error) const { mError.SetLastErrorID(error); }
    /// Lets go of all its shapes. Those of the kind end, unless another geometry has them too.
    void EndShapes(EShapes which);
    void ForgetShape(KNyxShape* shape);
    void RenameShape(int index, const KString& name);
    KNyxProperty FindShapeProperty(const char* shapeName) const;

    KArrayTemplate<KNyxShape*> mShapes;
    KArrayTemplate<KString> mShapeNames;
    std::unordered_multiset<std::string> mUsedShapeNames; // the same, for look-ups
    std::vector<KOldShapeNames> mOldShapeNames;           // by shape
    std::unique_ptr<KNyxXMatrix> mPivot;
    mutable KError mError;
};

} // namespace nyxsdk_cm_infra
