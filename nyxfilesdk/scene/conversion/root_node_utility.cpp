/*
 * Puts a scene's content under one extra node that carries a change of axes and unit, and takes
 * such nodes out again. Insertion starts with removal, so roots don't pile up. Removal derives the
 * change from a root's matrix and the scene's settings, applies it to what lies below, and moves
 * the children back up. Such roots are known by name alone.
 */
#include "nyxfilesdk/scene/conversion/root_node_utility.h"

#include "nyxfilesdk/scene/conversion/scene_conversion.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <cstring>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kName = "Nyx_Root";

/// What the scene was converted from, as far as a root tells that does more than exchange axes.
KNyxAxisSystem GetSourceAxes(const KNyxXMatrix& root, const KNyxAxisSystem& sceneAxes)
{
    // Only the first rotation angle is looked at: about 0 means no change of axes, about -90 gives
    // ZarnZUp, any other angle ZarnYUp.
    const double angle = root.GetR()[0];
    if (std::abs(angle) <= 1e-5)
        return sceneAxes;
    return std::abs(angle + 90) <= 1e-5 ? KNyxAxisSystem::ZarnZUp : KNyxAxisSystem::ZarnYUp;
}

KNyxSystemUnit GetSourceUnit(const KNyxXMatrix& root, const KNyxSystemUnit& sceneUnit)
{
    constexpr double kNothing = 1e-12;             // far less than from millimetres to miles
    // A scaling of 2.54 in a scene of scale factor 1 gives a source factor of 2.54. A scaling of
    // practically zero counts as 1.
    const double scale = std::abs(root.GetS()[0]); // mirrors are turns of the axes
    return {(scale > kNothing ? scale : 1) * sceneUnit.GetScaleFactor(), 1};
}

} // namespace

bool KNyxRootNodeUtility::IsNyxRootNode(const KNyxNode* node)
{
    // The name may hold more than kName, so "Nyx_Root1" counts too. Null gives false.
    return node && std::strstr(node->GetName(), kName);
}

bool KNyxRootNodeUtility::InsertNyxRoot(KNyxScene* scene, const KNyxAxisSystem& axisSystem,
                                        const KNyxSystemUnit& unit,
                                        const KNyxSystemUnit::KNyxUnitConversionOptions& options)
{
    if (!RemoveAllNyxRoots(scene))
        return false;
    const KNyxGlobalSettings& settings = scene->GetGlobalSettings();
    // If neither conversion has anything to do, no root is added, and the result tells whether the
    // settings already were those asked for.
    const bool isAsAsked = settings.GetAxisSystem() == axisSystem && settings.GetSystemUnit() == unit;
    if (!KNyxSceneConversion(settings.GetAxisSystem(), axisSystem) &&
        !KNyxSceneConversion(settings.GetSystemUnit(), unit, options))
        return isAsAsked;

    KNyxNode* root = scene->GetRootNode();
    KNyxNode* nyxRoot = KNyxNode::Create(scene->GetNyxSdkManager(), kName);
    // Child 0 is taken each time because AddChild moves it away from the root. The new node joins
    // afterwards, or it would be among those moved.
    for (int i = root->GetChildCount(); i > 0; --i)
        nyxRoot->AddChild(root->GetChild(0));
    root->AddChild(nyxRoot);
    axisSystem.ConvertScene(scene, nyxRoot);
    unit.ConvertScene(scene, nyxRoot, options);
    return true;
}

bool KNyxRootNodeUtility::RemoveAllNyxRoots(KNyxScene* scene)
{
    KNyxNode* root = scene ? scene->GetRootNode() : nullptr;
    if (!root)
        return false;
    const KNyxAxisSystem axes = scene->GetGlobalSettings().GetAxisSystem();
    const KNyxSystemUnit unit = scene->GetGlobalSettings().GetSystemUnit();

    // Gathered first, since the loop below changes the root's children.
    std::vector<KNyxNode*> nyxRoots;
    for (int i = 0; KNyxNode* node = root->GetChild(i); ++i) {
        if (IsNyxRootNode(node))
            nyxRoots.push_back(node);
    }
    for (KNyxNode* nyxRoot : nyxRoots) {
        // Only places change: all else was converted when the root came.
        const KNyxXMatrix matrix = nyxRoot->GetGlobalFromDefaultTake();
        if (KNyxSceneConversion exact{matrix}) {
            if (exact.Mirrors())
                exact.ScaleRrsNodes(*nyxRoot, -1);
            exact.ConvertPlaces(*nyxRoot);
        } else if (KNyxSceneConversion guessed{GetSourceAxes(matrix, axes), axes}) {
            guessed.ConvertPlaces(*nyxRoot);
        }
        // The unit is read from the scaling apart from the axes, so one root can need both steps.
        const KNyxSystemUnit sourceUnit = GetSourceUnit(matrix, unit);
        if (KNyxSceneConversion conversion{sourceUnit, unit, KNyxSystemUnit::DefaultConversionOptions}) {
            conversion.ScaleRrsNodes(*nyxRoot, unit.GetConversionFactorTo(sourceUnit));
            conversion.ConvertPlaces(*nyxRoot);
        }
        // Going backwards keeps the remaining indices valid while children leave.
        for (int i = nyxRoot->GetChildCount() - 1; i >= 0; --i)
            root->AddChild(nyxRoot->GetChild(i));
        nyxRoot->Destroy();
    }
    return true;
}

} // namespace nyxsdk_cm_infra
