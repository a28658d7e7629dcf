#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/object.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KDataType;
class KFCurve;
class KFCurveEvent;
class KFCurveNode;
class KNyxTakeNodeContainer;

/// Binds a curve of the default take to the value that it animates.
struct KNyxDefaultTakeCallback
{
    KNyxProperty mProperty;
    int mChannel; // the component of a vector or the element of a matrix
    KFCurve* mCurve;
    KNyxTakeNodeContainer* mContainer;
};

/// Base of everything that takes can animate: nodes, their attributes, materials, textures, constraints and
/// more. A take holds the curves of one object. The first one, "Default", is always there, and new takes
/// begin as copies of it. Setting an animatable property also sets the values that its curves in the current
/// and in the default take have without keys, and reaches the same takes of all instances that inherit it. A
/// clip shows the property wherever it has neither keys nor a value of its own.
class NYXSDK_API KNyxTakeNodeContainer : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxTakeNodeContainer, KNyxObject)

public:
    // Takes are found by their exact names. Failures go to the class's error record, if it has one.

    /// Makes the default take if it is missing, and makes it current.
    void Init();
    /// Leaves nothing but a new default take.
    void Reset();
    /// Null when there is a take of that name.
    KNyxTakeNode* CreateTakeNode(const char* name);
    // The default take stays. When the current take goes, the one before it becomes current.
    bool RemoveTakeNode(int index);
    bool RemoveTakeNode(const char* name);
    int GetTakeNodeCount() const { return HasOnlyNewTake() ? 1 : int(mTakes.size()); }
    KNyxTakeNode* GetTakeNode(int index) const;
    const char* GetTakeNodeName(int index) const;
    KNyxTakeNode* GetDefaultTakeNode() const { return GetTakeNode(0); }
    /// Whether the object has nothing but a default take that nobody has asked for yet. Such a take has no
    /// channels, and is made when it is asked for: a walk through a whole scene passes it over.
    bool HasOnlyNewTake() const { return mTakes.empty() && mCurrentTake == 0; }
    /// Null when there is none. Without a name, the scene's current take counts.
    KNyxTakeNode* FindTakeNode(const char* name) const;

    KNyxTakeNode* GetCurrentTakeNode() const { return GetTakeNode(mCurrentTake); }
    const char* GetCurrentTakeNodeName() const { return GetTakeNodeName(mCurrentTake); }
    /// -1 before the object is complete.
    int GetCurrentTakeNodeIndex() const { return mCurrentTake; }
    // Without such a take the default take becomes current, and the answer is false.
    virtual bool SetCurrentTakeNode(const char* name);
    virtual bool SetCurrentTakeNode(int index);

    /// Widens the interval to hold all keys of the current take. A caller begins with KTIME_PLUS_INFINITY and
    /// KTIME_MINUS_INFINITY, or time 0 counts too. False, with nothing changed, without keys.
    virtual bool GetAnimationInterval(KTime& start, KTime& stop);
    /// Whether any property has keys in the scene's current take.
    bool IsAnimated() const;
    // Whether a take other than the default one has keys there; see KNyxTakeNode::IsChannelAnimated.
    bool IsChannelAnimated(const char* node, const char* channel, const char* subChannel) const;
    bool IsChannelAnimated(const char* node, const char* channel, KDataType* dataType) const;

    /// Makes the property's channels unless the take has a channel of the property's name.
    void CreateChannelsForProperty(KNyxProperty& property, KNyxTakeNode* take);
    /// Copies the property's value into the values that its curves in the take have without keys.
    void UpdateFCurveFromProperty(KNyxProperty& property, KNyxTakeNode* take);

    void RegisterDefaultTakeCallback(KNyxProperty& property, int channel, KFCurve* curve);
    /// Deletes the record and sets the pointer to null, if the record is this object's.
    void UnregisterDefaultTakeCallback(KNyxDefaultTakeCallback*& callback);
    void UnregisterAllDefaultTakeCallback();
    /// Ends the binding of a curve that is destroyed.
    static void DefaultTakeCurveCallback(KFCurve* curve, KFCurveEvent* event, void* callback);

    KNyxTakeNodeContainer* GetTakeNodeContainer() override { return this; }
    bool PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property) override;
    /// Takes the property's channels out of all takes.
    void PropertyRemoved(KNyxProperty* property) override;

protected:
    /// A class that has an error record hands it over; it is not owned.
    KNyxTakeNodeContainer(KNyxSdkManager& manager, const char* name, KError* error = nullptr);
    ~KNyxTakeNodeContainer() override;
    /// Copies the takes as well.
    KNyxTakeNodeContainer& operator=(const KNyxTakeNodeContainer& other);
    void CopyTakesFrom(const KNyxTakeNodeContainer& other);

    using KNyxObject::Construct;
    /// Makes the default take; those of the other object are not copied.
    void Construct(const KNyxObject* from) override;
    void Destruct(bool recursive, bool dependents) override;

    // Give a property its channels, in one take or in all takes of a name.
    void CreateKFCurveNodeProperty(KNyxProperty* property, const char* takeName);
    void CreateKFCurveNodeProperty(KNyxProperty& property, KNyxTakeNode* take);

private:
    friend class KNyxProperty;
    friend class KStacksAsTakes;

    bool Fail(const char* text) const;
    void MakeDefaultTake() const;
    int FindTake(const char* name) const;
    /// The name of the scene's current take; null outside a scene.
    const char* GetSceneTakeName() const;

    mutable std::vector<std::unique_ptr<KNyxTakeNode>> mTakes; // empty with only a new one
    std::vector<std::unique_ptr<KNyxDefaultTakeCallback>> mDefaultTakeCallbacks;
    int mCurrentTake = -1;
    KError* mError;
};

} // namespace nyxsdk_cm_infra
