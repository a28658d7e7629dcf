#pragma once

#include "nyxfilesdk/io/widgets/ui_instance.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

/// Makes the nodes for a definition and binds them to the properties of an object. Instances may outlive it.
class NYXSDK_API KNyxUIBuilder
{
public:
    struct KNyxStringCompare
    {
        int operator()(const KString& a, const KString& b) const { return (b < a) - (a < b); }
    };

    KNyxUIBuilder() = default;
    /// A copy has no instances.
    KNyxUIBuilder(const KNyxUIBuilder&) {}
    /// Both keep their own instances.
    KNyxUIBuilder& operator=(const KNyxUIBuilder&) { return *this; }
    virtual ~KNyxUIBuilder();

    /// Builds below the root; null when that has an instance of this builder already. The "id" of a widget is
    /// the path of its property, which may lead on into an object that is connected to a property:
    /// "Diffuse|Amount". Properties of objects that belong to the edited object alone count as its own, and
    /// come first.
    ///
    /// A widget gets a node for each of its parents. Where that makes far more nodes than there are widgets
    /// (about 10,000, and 16 for each), none is made, and the result is null too.
    KNyxUIInstance* Build(const KNyxUIObject& definition, const KNyxObject& object, KNyxUINode& root);
    /// Ends an instance of this builder, and all nodes below its root.
    void Destroy(KNyxUIInstance* instance);

protected:
    /// The path stands before each id. False, with nothing built, for too many nodes.
    bool RecursiveBuild(const KNyxUIObject& definition, const KNyxObject& object, KNyxUINode& parent,
                        KString path);
    /// The property at the path, during a build.
    KNyxProperty FindProperty(KNyxProperty, const KString& path) const;

private:
    virtual void BindProperty(const KString& path, const KNyxObject& object, KNyxUINode& node);

    std::vector<KNyxUIInstance*> mInstances;
    std::unordered_map<KString, KNyxProperty> mProperties; // by their paths
};

} // namespace nyxsdk_cm_infra
