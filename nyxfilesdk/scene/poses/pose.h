#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/text/name.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/slot_list.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyxNode;
class KNyxScene;
class KNyxUserNotification;

/// Where nodes stood at one moment: when they were bound to a skin, or at rest. A scene's poses are connected
/// into it. Nodes leave their poses when they are destroyed.
class NYXSDK_API KNyxPose : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxPose, KNyxObject)

public:
    enum EError {
        eNoError = -1,
        eError,
        eNotABindPose,
        eNoRoot,
        eParentsMissing,
        eDeformersMissing,
        eDeformerParentsMissing,
        eMatricesDiffer,
    };
    /// What Find compares.
    enum ENameComponent : char { eInitialName = 1, eCurrentName = 2, eAllNames = 3 };

    /// A new pose is a rest pose.
    void SetIsBindPose(bool isBindPose) { mIsBindPose = isBindPose; }
    bool IsBindPose() const { return mIsBindPose; }
    bool IsRestPose() const { return !mIsBindPose; }

    // Entries in the order in which they were added. For an index out of range the node is null and the
    // matrix the identity.

    int GetCount() const { return mOrder.GetCount(); }
    /// The entry's index. A node that is in the pose keeps its entry as it is. Unless the check is skipped,
    /// -1 when the node has another matrix here, or for a bind pose in any bind pose of a scene.
    int Add(KNyxNode* node, const KNyxMatrix& matrix, bool isLocalMatrix = false, bool skipCheck = false);
    void Remove(int index);
    KNyxNode* GetNode(int index) const;
    KNyxMatrix& GetMatrix(int index) const;
    /// Whether the matrix is relative to the parent.
    bool IsLocalMatrix(int index) const;
    KName GetNodeName(int index) const;

    // -1 when there is no such entry.
    int Find(const KNyxNode* node) const;
    /// Names are compared without what stands before the first "::". One equal name is enough.
    int Find(const KName& name, char components = eAllNames) const;

    // Add the poses of a scene, or of all scenes of a manager, that contain the node, with the index that it
    // has in each. True when there are any.
    using KPoses = KArrayTemplate<KNyxPose*>;
    using KIndices = KArrayTemplate<int>;
    static bool GetPosesContaining(KNyxScene* scene, KNyxNode* node, KPoses& poses, KIndices& indices);
    static bool GetPosesContaining(KNyxSdkManager& manager, KNyxNode* node, KPoses& poses, KIndices& indices);
    static bool GetBindPoseContaining(KNyxScene* scene, KNyxNode* node, KPoses& poses, KIndices& indices);
    static bool GetBindPoseContaining(KNyxSdkManager& manager, KNyxNode* node, KPoses& poses,
                                      KIndices& indices);
    static bool GetRestPoseContaining(KNyxScene* scene, KNyxNode* node, KPoses& poses, KIndices& indices);
    static bool GetRestPoseContaining(KNyxSdkManager& manager, KNyxNode* node, KPoses& poses,
                                      KIndices& indices);

    /// Whether the pose holds all that the skins of its nodes need, with matrices that agree with theirs. The
    /// walk up the hierarchy ends at the root given. Stops at the first fault, which is the last error then.
    bool IsValidBindPose(KNyxNode* root, double tolerance = 0.0001);
    using KNodes = KArrayTemplate<KNyxNode*>;
    /// Goes on to the end and adds the nodes at fault to the lists.
    bool IsValidBindPoseVerbose(KNyxNode* root, KNodes& missingAncestors, KNodes& missingDeformers,
                                KNodes& missingDeformerAncestors, KNodes& wrongMatrices,
                                double tolerance = 0.0001);
    /// The same, but the notification gets the nodes. Without one it stops at the first fault.
    bool IsValidBindPoseVerbose(KNyxNode* root, KNyxUserNotification* notification,
                                double tolerance = 0.0001);

    /// The clone has no entries.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// "BindPose" or "RestPose".
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    enum EKind { eAllPoses, eBindPoses, eRestPoses };
    static bool GetSpecificPoseContaining(int kind, KNyxScene* scene, KNyxNode* node, KPoses& poses,
                                          KIndices& indices);

    KNyxPose(KNyxSdkManager& manager, const char* name);
    ~KNyxPose() override;
    KNyxPose& operator=(const KNyxPose& other);
    void Destruct(bool recursive, bool dependents) override;

private:
    friend class KNyxNode;

    /// One entry.
    struct KNyxPoseInfo
    {
        KNyxMatrix mMatrix;
        bool mIsLocalMatrix;
        KNyxNode* mNode;
        int mPlace;
    };
    struct KPlace
    {
        int& operator()(KNyxPoseInfo& info) const { return info.mPlace; }
    };
    KNyxPoseInfo* GetItem(int index) const { return mOrder.GetAt(index); }
    bool CanAdd(const KNyxNode& node, const KNyxMatrix& matrix) const;
    /// The node must be in the pose.
    void RemoveNode(KNyxNode* node);
    bool IsValidBindPoseCommon(KNyxNode* root, KNodes* const* lists, double tolerance);

    bool mIsBindPose = false;
    KSlotList<KNyxPoseInfo, KPlace> mOrder;
    std::unordered_map<const KNyxNode*, KNyxPoseInfo> mEntries;
    KError mError;
};

} // namespace nyxsdk_cm_infra
