/*
 * Lets the sources of a constraint keep values of their own, even when they share a name or are
 * renamed. The values are properties of the constraint, and mNamesOfValues remembers by a source's
 * unique id what their names start with. AddWeighted chooses that name when a source joins, and
 * later lookups go through GetNameOfValues. For files, NameSources numbers the names afresh:
 * KeepNamesOfFile adopts them after reading, and FindOutdatedNames compares them with the present
 * ones for writing.
 */
#include "nyxfilesdk/scene/constraints/constraint.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/properties/property_table.h"

#include <algorithm>
#include <set>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxConstraint)
NYX_REGISTER_CLASS(KNyxConstraintCustom)

static constexpr const char* kErrors[] = {"Error"};

/// The objects that take part, each once, with the names of their values in files. These are the names of the
/// objects; the second object called "Hand" has "Hand#2", and so on.
static std::vector<std::pair<const KNyxObject*, KString>> NameSources(const KNyxConstraint& constraint)
{
    std::vector<std::pair<const KNyxObject*, KString>> result;
    std::set<const KNyxObject*> known;
    std::map<KString, int> counts;
    ForEachSourceObject(constraint, [&](const KNyxObject& source) {
        if (known.insert(&source).second)
            counts.try_emplace(result.emplace_back(&source, source.GetNameWithoutNameSpacePrefix()).second);
    });
    // The first pass has entered all real names with a count of 0, so a made-up name can't take
    // one of them. For "Hand", "Hand" and "Hand#2" the first stays, the second finds "Hand#2" in
    // use and becomes "Hand#3", and the third stays.
    for (auto& [source, name] : result) {
        const KString bare = name;
        for (int& number = counts[bare]; ++number > 1;) {
            name = bare + "#" + number;
            if (counts.try_emplace(name, 1).second) // else another one is really called so
                break;
        }
    }
    return result;
}

KNyxConstraint::KNyxConstraint(KNyxSdkManager& manager, const char* name)
    : KNyxTakeNodeContainer(manager, name, &mError), mError(kErrors, int(std::size(kErrors)))
{}

KNyxConstraint& KNyxConstraint::operator=(const KNyxConstraint& other)
{
    if (this != &other) {
        CopyPropertiesFrom(other);
        CloneReferences(other, *this);
        KNyxTakeNodeContainer::operator=(other);
        mError = other.mError;
    }
    return *this;
}

KNyxObject* KNyxConstraint::CloneCopy(KNyxObject* container, ECloneType type) const
{
    if (type != eCloneCopy)
        return nullptr;
    auto* clone = KNyxCastOrDestroy<KNyxConstraint>(GetNyxSdkManager()->CreateClass(GetClassId(), GetName()));
    // Joins its container first: what it is connected to would follow it there.
    if (clone && container)
        container->ConnectSrcObject(clone);
    if (clone)
        *clone = *this;
    return clone;
}

KString KNyxConstraint::GetTypeName() const
{
    // A host's class may have no name of its own in files.
    kNyxClassId classId = GetClassId();
    // The nearest ancestor with a name in files decides; "Constraint" is left for when the climb
    // runs out of classes.
    while (classId.IsValid() && !*classId.GetNyxFileSubTypeName())
        classId = classId.GetParent();
    return classId.IsValid() ? classId.GetNyxFileSubTypeName() : "Constraint";
}

KStringList KNyxConstraint::GetTypeFlags() const { return {""}; }

KNyxObject* KNyxWeightedConstraint::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxObject* clone = CloneCopy(container, type);
    // CloneCopy assigns as a KNyxConstraint, which leaves this map out. The clone is connected to
    // the same sources, whose ids are the keys, so the entries hold for it too.
    if (auto* copy = dynamic_cast<KNyxWeightedConstraint*>(clone))
        copy->mNamesOfValues = mNamesOfValues;
    return clone;
}

KString KNyxWeightedConstraint::GetNameOfValues(const KNyxObject& object) const
{
    const auto found = mNamesOfValues.find(object.GetUniqueID());
    return found != mNamesOfValues.end() ? found->second : KString(object.GetNameWithoutNameSpacePrefix());
}

bool KNyxWeightedConstraint::AddWeighted(KNyxProperty& list, KNyxObject& object, double weight)
{
    const bool isNew = !list.IsConnectedSrcObject(&object);
    if (isNew) {
        const KString bare = object.GetNameWithoutNameSpacePrefix();
        std::set<KString> taken;
        // What counts is the names that present sources use for their values, not what they are
        // called now. A second "Arm" becomes "Arm#2". If "Arm.Weight" is only left over from a
        // removed source, the name is free and the property is used again.
        if (FindProperty(bare + kWeight).IsValid())
            ForEachSourceObject(*this, [&](KNyxObject& source) { taken.insert(GetNameOfValues(source)); });
        KString name = bare;
        for (int number = 2; taken.contains(name); ++number)
            name = bare + "#" + number;
        // Has to be stored before MakePropertyOf runs, which builds the property's name from it.
        mNamesOfValues[object.GetUniqueID()] = name;
        list.ConnectSrcObject(&object);
    }
    MakePropertyOf(object, kWeight, DTDouble).Set(weight);
    return isNew;
}

double KNyxWeightedConstraint::GetWeightOf(const KNyxObject* object) const
{
    KNyxProperty weight = object ? FindPropertyOf(*object, kWeight) : KNyxProperty();
    return weight.IsValid() ? weight.Get<double>() : 100;
}

KNyxProperty KNyxWeightedConstraint::FindPropertyOf(const KNyxObject& object, const char* suffix) const
{
    return FindProperty(GetNameOfValues(object) + suffix);
}

KNyxProperty KNyxWeightedConstraint::MakePropertyOf(const KNyxObject& object, const char* suffix,
                                                    const KNyxDataType& type)
{
    KNyxProperty property = KNyxProperty::Create(this, GetNameOfValues(object) + suffix, type);
    property.ModifyFlag(eFlagsAnimated, true);
    return property;
}

std::vector<std::pair<KNyxProperty, KString>> KNyxWeightedConstraint::FindOutdatedNames() const
{
    // Two sources called "Hand" that share one "Hand.Weight" give it the set "Hand.Weight" and
    // "Hand#2.Weight".
    std::map<KString, std::set<KString>> names; // by those of the properties
    for (const auto& [source, name] : NameSources(*this)) {
        for (const char* suffix : {kWeight, kTranslationOffset, kRotationOffset}) {
            if (const KNyxProperty property = FindPropertyOf(*source, suffix); property.IsValid())
                names[property.GetName()].insert(name + suffix);
        }
    }
    if (std::ranges::all_of(names, [](const auto& entry) { return entry.second == std::set{entry.first}; }))
        return {};
    // Once a single name is outdated, the unchanged ones are listed as well. After a source was
    // renamed from "Arm" to "Leg", "Arm.Weight" is paired with "Leg.Weight".
    std::vector<std::pair<KNyxProperty, KString>> result;
    for (const auto& [former, current] : names) {
        for (const KString& name : current) {
            result.emplace_back(FindProperty(former), name);
            // What a former source has left there is in the way.
            if (const KNyxProperty left = FindProperty(name); left.IsValid() && !names.contains(name))
                result.emplace_back(left, "");
        }
    }
    return result;
}

// The weight decides for all values of a source: of two sources called "Hand", the second gets
// "Hand#2" if "Hand#2.Weight" exists, else both share "Hand".
void KNyxWeightedConstraint::KeepNamesOfFile()
{
    for (const auto& [source, name] : NameSources(*this))
        mNamesOfValues[source->GetUniqueID()] =
            FindProperty(name + kWeight).IsValid() ? name : KString(source->GetNameWithoutNameSpacePrefix());
}

void KNyxWeightedConstraint::KeepNamesOf(const KNyxWeightedConstraint& original, const KFindClone& findClone)
{
    // Sources without a clone are skipped, and an entry that this constraint already has for them
    // stays.
    ForEachSourceObject(original, [&](KNyxObject& source) {
        if (const KNyxObject* clone = findClone(&source))
            mNamesOfValues[clone->GetUniqueID()] = original.GetNameOfValues(source);
    });
}

void KNyxSourceConstraint::SetConstrainedObject(KNyxObject* object)
{
    if (object)
        ConstrainedObject.SetDstObject(object);
}

void KNyxSourceConstraint::AddConstraintSource(KNyxObject* source, double weight)
{
    if (source)
        AddWeighted(Sources, *source, weight);
}

} // namespace nyxsdk_cm_infra
