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

// A scene may hold motion in takes, in stacks or in both, but readers of a file use only one of them.
// KTakesAsStacks writes takes as stacks, for version 7. KStacksAsTakes writes stacks as takes, for all other
// files. A take and a stack of the same name are one clip:
// - If a property has keys in the take, or had some that were removed, the file holds the take's keys for it.
//   All other properties keep the keys of the stack.
// - A property that the take only poses gets a key (property_curves.h), unless the stack has keys for it.
// - The take info describes the stack as well (takes/known_takes.h).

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

/// Copies the keys of the stack's first layer into the takes of the same name, for good. A property that has
/// or had keys in its take stays as it is.
void TakeOverMotion(const KNyxAnimStack& stack);
/// Destroys the stack with its layers, and with those of their curves that nothing else uses.
void DestroyWithMotion(KNyxAnimStack& stack);
/// Whether any layer of the stack has keys.
bool HasKeys(const KNyxAnimStack& stack);
/// The rotation order of a node, with its rotation limits. XYZ without limits for other objects.
KAngleRules GetAngleRules(const KNyxObject& object);
/// Gives the channel of a node's local rotation the node's rotation order and way to interpolate. Channels of
/// other properties stay as they are.
void PassRotationSettings(const KNyxProperty& property, KFCurveNode& channel);

/// The curves of stacks that a file leaves out, since it holds the keys of a take for their properties.
struct KReplacedCurves
{
    /// Also adds the node and the objects below it, as far as nothing else uses them.
    void Add(const KNyxProperty& property, KNyxAnimCurveNode& node);
    void Add(const KReplacedCurves& others);
    bool Has(const KNyxObject& object) const { return mObjects.contains(&object); }
    /// Whether the file leaves out the connection of the source to the property.
    bool Has(const KNyxProperty& property, const KNyxObject& source) const;

    std::unordered_set<const KNyxObject*> mObjects;
    std::unordered_multimap<const KNyxObject*, KNyxProperty> mProperties; // by curve node
};

/// Writes takes as stacks. While it lives, the keys of each take, except the default one, are also in the
/// first layer of the stack of the same name. The layers and time warps of takes are baked.
class KTakesAsStacks
{
public:
    explicit KTakesAsStacks(KNyxDocument& document);
    ~KTakesAsStacks();

    /// Whether there are keys in the default take, which no stack holds.
    bool HasDefaultKeys() const { return mHasDefaultKeys; }
    /// Takes whose stacks lack some of the keys, since their channels belong to no property.
    const std::set<std::string>& GetIncompleteTakes() const { return mIncompleteTakes; }
    /// Takes whose keys also replace keys in further layers of their stacks.
    const std::set<std::string>& GetFlattenedTakes() const { return mFlattenedTakes; }
    const KReplacedCurves& GetReplacedCurves() const { return mReplaced; }

private:
    KTakesAsStacks() = default;
    void AddTakes(KNyxDocument& document);

    std::deque<KNyxObjectOwner<KNyxObject>> mObjects; // made for the write
    KDescribedStacks mDescribedStacks;                // as their takes
    bool mHasDefaultKeys = false;
    std::set<std::string> mIncompleteTakes;
    std::set<std::string> mFlattenedTakes;
    KReplacedCurves mReplaced;
};

/// Writes stacks as takes. While it lives, the keys in the first layer of each stack are also in the take of
/// the same name. If the document's current take doesn't exist, or is the default one without keys, the take
/// of the first stack is current. Its end also undoes what a writer has changed in the current takes and the
/// take infos.
class KStacksAsTakes
{
public:
    enum ETakes {
        eKeepTakes,
        eBakeTakes, // for files without layers and time warps: the scene's own takes have plain curves, too
    };

    explicit KStacksAsTakes(KNyxDocument& document, ETakes takes = eKeepTakes);
    ~KStacksAsTakes();

    /// Stacks with keys that a take can't hold: in a further layer, in a second curve of the same channel, in
    /// a curve class of the host, or for an object without takes.
    const std::vector<KNyxAnimStack*>& GetIncompleteStacks() const { return mIncompleteStacks; }
    /// Stacks whose takes got another name, with that name. A file that holds both uses it for both, so that
    /// they stay one clip.
    const std::vector<std::pair<const KNyxAnimStack*, KString>>& GetNewNames() const { return mNewNames; }

private:
    struct KFormerTake;
    struct KTake;
    struct KSpans;

    explicit KStacksAsTakes(KNyxDocument* document);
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
    KString mUnnamed = "Unnamed"; // the take without a name has this one in the file
    bool mHasUnnamed = false;

    // The former state, which the destructor brings back
    KString mCurrentName;
    KError mError;
    std::vector<std::unique_ptr<KNyxTakeInfo>> mInfos;
    KDescribedStacks mDescribedStacks; // as long as the takes of their names
    std::vector<std::pair<KNyxWeakPointer<KNyxTakeNodeContainer>, int>> mCurrentTakes;
    std::vector<KFormerTake> mTakes;
};

} // namespace nyxsdk_cm_infra
