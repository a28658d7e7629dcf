#pragma once

#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/objects/properties/property.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <deque>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// Some files know takes alone, others stacks alone. For the time of a write these guards give a scene the
// form that it lacks. A file holds what each clip shows:
// - Takes come before stacks. Where both have one name, a file has the take's keys for each property that has
//   keys in the take, or had some there that were removed. All other properties keep those of the stack.
// - What is posed in a take without keys gets one (property_curves.h), but a pose alone replaces no keys.
// - What the document knows of a take counts for the stack of its name as well (takes/known_takes.h).

namespace nyxsdk_cm_infra
{

class KFCurveNode;
struct KAngleRules;
class KNyxAnimCurveNode;
class KNyxAnimLayer;
class KNyxAnimStack;
class KNyxDocument;
class KNyxObject;
class KNyxTakeNode;
class KNyxTakeNodeContainer;

/// Gives the takes of the stack's name the keys of its first layer. A property that has keys in the take, or
/// has lost them there, stays as it is.
void TakeOverMotion(const KNyxAnimStack& stack);
/// Ends the stack with its layers, and with their curves as far as nothing else needs these.
void DestroyWithMotion(KNyxAnimStack& stack);
/// Whether any curve in any layer has keys.
bool HasKeys(const KNyxAnimStack& stack);
/// How the local rotation of a node is read, with its limits; XYZ without any for other objects.
KAngleRules GetAngleRules(const KNyxObject& object);
/// Lets the channel of a node's local rotation go by the node's order, and from key to key as the node wants.
/// Channels of other properties stay as they are.
void PassRotationSettings(const KNyxProperty& property, KFCurveNode& channel);

/// What a file leaves out of the stacks, since a take has other keys for the same property, or has lost them.
struct KReplacedCurves
{
    /// Also adds the objects that nothing else needs then.
    void Add(const KNyxProperty& property, KNyxAnimCurveNode& node);
    void Add(const KReplacedCurves& others);
    bool Has(const KNyxObject& object) const { return mObjects.contains(&object); }
    /// Whether the connection is one of them.
    bool Has(const KNyxProperty& property, const KNyxObject& source) const;

    std::unordered_set<const KNyxObject*> mObjects;
    std::unordered_multimap<const KNyxObject*, KNyxProperty> mProperties; // by the nodes that moved them
};

/// As long as it lives, the document also has its takes as animation stacks: the keys of each take, but for
/// the default one, are in the first layer of the stack of its name. Layers and time warps are baked.
class KTakeStacks
{
public:
    explicit KTakeStacks(KNyxDocument& document);
    ~KTakeStacks();

    /// Whether there are keys in the default take, which no stack holds.
    bool HasDefaultKeys() const { return mHasDefaultKeys; }
    /// The other takes that the stacks don't hold whole: those with keys in channels of no property.
    const std::set<std::string>& GetIncompleteTakes() const { return mIncompleteTakes; }
    /// The takes with keys that also replace those in further layers of their stacks.
    const std::set<std::string>& GetFlattenedTakes() const { return mFlattenedTakes; }
    const KReplacedCurves& GetReplacedCurves() const { return mReplaced; }

private:
    KTakeStacks() = default;
    void AddTakes(KNyxDocument& document);

    std::deque<KNyxObjectOwner<KNyxObject>> mObjects;
    KDescribedStacks mDescribedStacks; // as their takes
    bool mHasDefaultKeys = false;
    std::set<std::string> mIncompleteTakes;
    std::set<std::string> mFlattenedTakes;
    KReplacedCurves mReplaced;
};

/// As long as it lives, the document also has its stacks as takes, with the keys of their first layers. Where
/// its current take is none, or the default one without keys, the first of them is current.
///
/// Meanwhile a writer may change the current takes and the information about takes: these come back too.
class KStackTakes
{
public:
    enum ETakes {
        eKeepTakes,
        eBakeTakes, // for files without layers and time warps: the scene's own takes show plain curves
    };

    explicit KStackTakes(KNyxDocument& document, ETakes takes = eKeepTakes);
    ~KStackTakes();

    /// The stacks with keys that can't be in a take: in a further layer, in a second curve of one channel, in
    /// a host's own curve class, or on an object without takes.
    const std::vector<KNyxAnimStack*>& GetIncompleteStacks() const { return mIncompleteStacks; }
    /// The stacks whose takes have other names, with these. A file that holds both gives them one name, so
    /// that they are one animation for its readers.
    const std::vector<std::pair<const KNyxAnimStack*, KString>>& GetNewNames() const { return mNewNames; }

private:
    struct KFormerCurrent;
    struct KFormerTake;
    struct KTake;
    struct KSpans;

    explicit KStackTakes(KNyxDocument* document);
    void KeyPoses(KNyxTakeNodeContainer& object, KSpans& spans);
    void BakeTakes(KNyxTakeNodeContainer& object);
    void NameUnnamedTake(KNyxTakeNodeContainer& object);
    void AddStacks(KSpans& keys);
    bool AddLayers(KTake& take, KNyxAnimStack& stack);
    bool AddProperty(KTake& take, KNyxProperty& property, const KNyxAnimLayer& layer,
                     const KNyxAnimCurveNode& node);
    KNyxTakeNode& Edit(KNyxTakeNodeContainer& object, const char* takeName);

    KNyxDocument& mDocument;
    std::vector<KNyxAnimStack*> mIncompleteStacks;
    std::vector<std::pair<const KNyxAnimStack*, KString>> mNewNames;
    KString mUnnamed = "Unnamed";               // stands for the empty name
    bool mHasUnnamed = false;

    // What was there before
    KString mCurrentName;
    KError mError;
    std::vector<std::unique_ptr<KNyxTakeInfo>> mInfos;
    KDescribedStacks mDescribedStacks;
    std::vector<KFormerCurrent> mCurrents;
    std::vector<KFormerTake> mTakes;
};

} // namespace nyxsdk_cm_infra
