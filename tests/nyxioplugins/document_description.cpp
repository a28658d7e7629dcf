// With the sanitizers on, GCC takes parts of its own std::regex for uninitialized.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#include "tests/nyxioplugins/document_description.h"

#include "nyxfilesdk/nyxsdk.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"

#include <charconv>
#include <regex>
#include <set>
#include <sstream>

namespace nyxsdk_cm_infra
{
namespace
{

// A null pointer gives an empty span whatever the count, and a negative count is taken as zero, so
// a getter's pointer and count can be passed on unchecked. The span borrows the memory and has to
// be used before the object changes.
template <class T>
std::span<const T> SpanOf(const T* values, int count)
{
    return {values, values ? size_t(std::max(count, 0)) : 0};
}

/// The items of what has a getter for each.
template <class Get>
auto ListOf(int count, Get get)
{
    // The element type comes from an expression that is not evaluated, so with a count of zero the
    // getter is not called at all and the result is an empty vector.
    std::vector<decltype(get(0))> items;
    for (int i = 0; i < count; ++i)
        items.push_back(get(i));
    return items;
}

// Works in three steps, all within the constructor: it collects the objects, works out labels when
// they are first asked for, and describes the objects one by one. Labels depend on how many
// objects share a class and name, so the collecting has to be complete before the first label is
// made.
class KDescriber
{
public:
    explicit KDescriber(KNyxObject& start)
    {
        Reach(&start);
        // The vector serves as the queue of the search and grows while ReachFrom runs. An index
        // stays valid when it reallocates; iterators, and with them a range-based loop, would not.
        for (size_t i = 0; i < mObjects.size(); ++i)
            ReachFrom(*mObjects[i]);
        // Nothing is added to mObjects from here on, since describing calls neither Reach nor
        // ReachFrom, so iterators may be used.
        for (KNyxObject* object : mObjects)
            DescribeObject(*object, GetLabel(object));
    }

    // The keys have the form "subject | aspect". It is public so that Describe can move it out
    // once the constructor is done.
    KDescription mDescription;

private:
    // Which objects there are, and what they are called

    static std::string GetPlainLabel(const KNyxObject& object)
    {
        // Drops the first four letters of the class name, so a KNyxNode called arm becomes "Node
        // arm". A class name has to be at least as long as that prefix, because the pointer is
        // advanced without a check.
        return std::string(object.GetRuntimeClassId().GetName() + std::strlen("KNyx")) + " " +
               object.GetName();
    }

    void Reach(KNyxObject* object)
    {
        // The insertion fails for an object that is known already, which queues it just once and
        // ends cycles of connections. The empty text marks a label that is still to be worked out.
        if (object && mLabels.emplace(object, "").second) {
            mObjects.push_back(object);
            ++mUses[GetPlainLabel(*object)];
        }
    }

    // Follows what an object refers to, its shapes and the sources of its properties, but not its
    // users. An object that merely uses one of these is thus not described, and GetLabel marks it
    // "(outside)" where it is mentioned.
    void ReachFrom(KNyxObject& object)
    {
        Reach(object.GetReferenceTo());
        // Shapes go by the names that their geometries have for them.
        auto* geometry = KNyxCast<KNyxGeometry>(&object);
        for (int i = 0; geometry && i < geometry->GetShapeCount(); ++i) {
            // This must come before the label is set: the assignment below would create the map
            // entry itself, and Reach would then take the shape for known and not queue it. The
            // label, such as "Mesh body shape smile", is not empty, so GetLabel returns it as it
            // stands.
            Reach(geometry->GetShape(i));
            mLabels[geometry->GetShape(i)] = GetPlainLabel(object) + " shape " + geometry->GetShapeName(i);
        }
        // The root property holds the connections of the object itself and comes first; after it
        // the loop goes on with the first ordinary property and from there to the next ones.
        for (KNyxProperty property = object.GetRootProperty(); property.IsValid();
             property = property.IsRoot() ? object.GetFirstProperty() : object.GetNextProperty(property)) {
            for (int i = 0; i < property.GetSrcCount(); ++i)
                Reach(property.GetSrc(i).GetNyxObject());
        }
    }

    // Works a label out once and keeps it in the map, so later mentions give the same text.
    // Objects that were not collected get a label too, but it is neither stored nor made unique.
    std::string GetLabel(const KNyxObject* object)
    {
        const auto found = mLabels.find(object);
        if (found == mLabels.end())
            return object ? GetPlainLabel(*object) + " (outside)" : "null";
        // The reference stays good through the recursion below, because a std::map does not move
        // its entries when others are added.
        std::string& label = found->second;
        if (!label.empty())
            return label;
        // The plain label has to be stored before the users are asked for theirs. If two objects
        // use each other, the inner call finds this text and returns it instead of recursing
        // without end.
        label = GetPlainLabel(*object);
        // Animation curves and curve nodes are told by their users even where their plain label
        // occurs once.
        if (mUses[label] > 1 || object->Is(KNyxAnimCurveNode::ClassId) ||
            object->Is(KNyxAnimCurve::ClassId)) {
            // The set sorts the users and drops repeated ones, so the label does not depend on the
            // order of the connections.
            std::set<std::string> users;
            for (int i = 0; i < object->GetRootProperty().GetDstCount(); ++i) {
                const KNyxProperty user = object->GetRootProperty().GetDst(i);
                if (!user.GetNyxObject()->Is(KNyxDocument::ClassId))
                    users.insert(Text(user));
            }
            for (const std::string& user : users)
                label += " in " + user;
            // The added "#" keeps this count apart from the count of plain labels. The first
            // object with a label gets 0 and no number; a second mesh "Mesh a in <Node n>" becomes
            // "Mesh a in <Node n> #1". Numbers follow the order in which labels are first asked
            // for.
            if (const int number = mUses[label + "#"]++)
                label += " #" + std::to_string(number);
        }
        return label;
    }

    // Values as texts

    template <class T>
    std::string Text(const T& value)
    {
        // The order of the branches matters, since the first that fits is taken. Pointers to
        // objects have to become labels here, as an address would differ from run to run.
        if constexpr (std::is_convertible_v<T, const KNyxObject*>) {
            return "<" + GetLabel(value) + ">";
        } else if constexpr (std::is_convertible_v<T, const char*>) {
            return '"' + std::string(KString::ViewOf(value)) + '"';
        } else if constexpr (std::is_floating_point_v<T>) {
            // Without a precision, to_chars writes the shortest text that reads back as the same
            // value, so a change in the last bit shows. A double needs at most 24 characters, and
            // no terminating zero is written, hence the end pointer.
            char digits[32];
            return {digits, std::to_chars(digits, std::end(digits), value).ptr};
        } else if constexpr (std::is_integral_v<T>) {
            // The plus promotes small types to int: true becomes "1" and a char becomes its
            // number.
            return std::to_string(+value);
        } else if constexpr (std::is_enum_v<T>) {
            return std::to_string(int(value));
        } else if constexpr (requires { value.begin(); }) {
            // Two items give "( 1 2 )" and none give "( )"; lists within lists nest. The blanks
            // matter to DiffersByRounding, which compares word by word.
            std::string text = "(";
            for (const auto& item : value)
                text += " " + Text(item);
            return text + " )";
        } else { // vectors, colours and matrices
            // Whatever reaches this branch is read as a plain run of doubles, so a vector of four
            // prints four numbers. A type that holds anything else needs an overload of its own.
            return Text(SpanOf(reinterpret_cast<const double*>(&value), sizeof value / sizeof(double)));
        }
    }
    // Each value is followed by a blank, the last one too, so more text can be appended directly.
    // The constraint leaves single values to the other overloads.
    template <class... T>
    requires(sizeof...(T) > 1) std::string Text(const T&... values) { return ((Text(values) + " ") + ...); }
    // Texts that are already built pass through without quotes, which lets lists be made of the
    // results of other calls.
    std::string Text(const std::string& text) { return text; }
    std::string Text(KNyxReferenceValue) { return ""; }
    std::string Text(nyxHalfFloat value) { return Text(value.value()); }
    std::string Text(const KTime& time) { return Text(time.Get()); }
    std::string Text(const KTimeSpan& span) { return Text(span.GetStart(), span.GetStop()); }
    std::string Text(const nyxDistance& value) { return Text(value.value(), value.unitName()); }
    std::string Text(const nyxDateTime& value) { return Text(value.toString()); }
    std::string Text(const nyxURI& value) { return Text(value.GetURIs()); }
    std::string Text(const nyxBlob& blob)
    {
        return Text(SpanOf(static_cast<const char*>(blob.Access()), blob.Size()));
    }
    // Gives "<Node arm.Show>" for a property and "<Node arm>" for a root property, the same text
    // as a pointer to that object gives.
    std::string Text(const KNyxProperty& property)
    {
        return "<" + GetLabel(property.GetNyxObject()) +
               (property.IsRoot() ? "" : std::string(".") + property.GetHierarchicalName().Buffer()) + ">";
    }
    std::string Text(const KFCurveKey& key)
    {
        uint32_t data[4];
        // The first 16 bytes of the key's data are copied, which needs no alignment, and printed
        // as four integers. DiffersByRounding does not excuse integers, so any changed bit counts
        // as a real difference.
        std::memcpy(data, key.GetDataPtr(), sizeof data);
        const std::string text = Text(key.GetTime(), key.GetValue(), key.GetInterpolation());
        if (key.IsCubic())
            return text + Text(key.GetTangeantMode(true), key.GetTangeantWeightMode(),
                               key.GetTangeantVelocityMode(), SpanOf(data, 4));
        // A key that is not cubic ends in 1 if it is constant with a mode other than zero, and in
        // 0 otherwise.
        return text + Text(key.GetInterpolation() == eInterpolationConstant && key.GetConstantMode());
    }
    std::string Text(const KNyxLayerElementArray& array)
    {
        // References are told by the labels of their objects and are handled apart from the types
        // that hold values.
        if (array.GetValueType() == eReference) {
            const KNyxLockedArray<KNyxObject* const> objects(array);
            return Text(objects);
        }
        // Values whose type has a destructor with work to do are replaced by a fixed text. The
        // aspect is still there to be compared, but a change in such values does not show.
        return WithValueType(array.GetValueType(), [&]<class T>(std::type_identity<T>) {
            if constexpr (std::is_trivially_destructible_v<T>)
                return Text(KNyxLockedArray<const T>(array));
            else
                return std::string("no numbers");
        });
    }

    // A second call with the same aspect overwrites the first, so aspects have to be unique within
    // a subject. The subject is taken from mSubject, which makes this usable only while
    // DescribeObject runs.
    template <class... T>
    void Put(const std::string& aspect, const T&... values)
    {
        mDescription[mSubject + " | " + aspect] = Text(values...);
    }

    // What all objects have

    void DescribeObject(KNyxObject& object, std::string subject)
    {
        // Exchanges the current subject with the new one and keeps the old one in the parameter
        // until the swap at the end. Held objects are described in the middle of their holder,
        // whose remaining lines must go under its own subject again.
        std::swap(mSubject, subject);
        Put("type", object.GetTypeName());
        Put("flags", object.GetObjectFlags());
        Put("instance of", object.GetReferenceTo());
        DescribeConnections(object.GetRootProperty(), "");
        for (KNyxProperty property = object.GetFirstProperty(); property.IsValid();
             property = object.GetNextProperty(property))
            DescribeProperty(property);
        // An object gets the lines of each listed class that it is, so a mesh is told as geometry
        // base, geometry and mesh in turn. Classes that meet in one object must not share an
        // aspect, or the later one replaces the earlier. A new class needs both an overload of
        // DescribeOwn and a place in this list.
        DescribeAs<KNyxDocument, KNyxScene, KNyxDocumentInfo, KNyxThumbnail, KNyxTakeNodeContainer, KNyxNode,
                   KNyxPose, KNyxCharacterPose, KNyxMarker, KNyxSkeleton, KNyxCameraSwitcher,
                   KNyxGeometryBase, KNyxGeometry, KNyxMesh, KNyxPatch, KNyxNurb, KNyxNurbsSurface,
                   KNyxNurbsCurve, KNyxTrimNurbsSurface, KNyxSkin, KNyxCluster, KNyxGeometryWeightedMap,
                   KNyxSubdiv, KNyxTexture, KNyxLayeredTexture, KNyxVideo, KNyxBindingTableBase,
                   KNyxCharacter, KNyxAnimStack, KNyxAnimCurveKFCurve>(object);
        std::swap(mSubject, subject);
    }

    template <class... T>
    void DescribeAs(KNyxObject& object)
    {
        ((object.Is(T::ClassId) ? DescribeOwn(static_cast<T&>(object)) : void()), ...);
    }

    /// An object that another one holds without a connection.
    void DescribeHeld(const std::string& aspect, KNyxObject* object)
    {
        // The aspect becomes part of the subject, as in "Scene main | info | type". Without an
        // object there are no lines, which a comparison then tells as "none".
        if (object)
            DescribeObject(*object, mSubject + " | " + aspect);
    }

    /// The sources tell all connections, the users no more than their order at the other end.
    void DescribeConnections(const KNyxProperty& property, const std::string& aspect)
    {
        const auto sources = ListOf(property.GetSrcCount(), [&](int i) { return Text(property.GetSrc(i)); });
        std::map<std::string, int> counts;
        // Each source has a key of its own, so a lost connection shows by itself. A source
        // connected twice writes the key twice and leaves 2 as its value.
        for (const std::string& source : sources)
            Put(aspect + "source " + source, ++counts[source]);
        // A change of order alone alters this line and none of those above.
        if (sources.size() > 1)
            Put(aspect + "order of sources", sources);
        std::vector<KNyxProperty> users =
            ListOf(property.GetDstCount(), [&](int i) { return property.GetDst(i); });
        // Connections into a document are left out here, as they are in the labels.
        std::erase_if(
            users, [](const KNyxProperty& user) { return user.GetNyxObject()->Is(KNyxDocument::ClassId); });
        if (users.size() > 1)
            Put(aspect + "order of users", users);
    }

    void DescribeProperty(const KNyxProperty& property)
    {
        const std::string aspect = std::string("property ") + property.GetHierarchicalName().Buffer() + " | ";
        const KNyxDataType type = property.GetPropertyDataType();
        // The name of the type is printed beside the value, so a property that returns with the
        // same number but another type still differs.
        Put(aspect + "value", type.GetName(),
            WithValueType(type.GetType(),
                          [&]<class T>(std::type_identity<T>) { return Text(property.Get<T>()); }));
        // Flags, limits, items and label get a line only where there is something to tell. One
        // that is gained or lost therefore appears with "none" on one side.
        if (const int flags = property.GetPropertyHandle().GetFlags())
            Put(aspect + "flags", flags);
        if (property.HasMinLimit() || property.HasMaxLimit())
            Put(aspect + "limits", property.GetMinLimit(), property.GetMaxLimit());
        if (property.GetEnumCount() > 0)
            Put(aspect + "items",
                ListOf(property.GetEnumCount(), [&](int i) { return property.GetEnumValue(i); }));
        if (*property.GetLabel(false))
            Put(aspect + "label", property.GetLabel());
        DescribeConnections(property, aspect);
    }

    // What classes hold beside their properties

    void DescribeOwn(KNyxDocument& document)
    {
        DescribeHeld("info", document.GetDocumentInfo());
        KArrayTemplate<KString*> takes;
        document.FillTakeNameArray(takes);
        for (const KString* name : takes) {
            if (const KNyxTakeInfo* take = document.GetTakeInfo(*name))
                Put("take " + Text(*name), take->mDescription, take->mLocalTimeSpan,
                    take->mReferenceTimeSpan);
        }
        // The array was filled with strings that this method has to free, so this must follow the
        // last use of the names.
        takes.DeleteAndClear();
        Put("current take", document.GetCurrentTakeName());
    }

    void DescribeOwn(KNyxScene& scene)
    {
        KNyxGlobalLightSettings& light = scene.GetGlobalLightSettings();
        Put("ambient light", light.GetAmbientColor());
        Put("fog", light.GetFogEnable(), light.GetFogColor(), light.GetFogMode(), light.GetFogDensity(),
            light.GetFogStart(), light.GetFogEnd());
        Put("shadows", light.GetShadowEnable(), light.GetShadowIntensity(),
            ListOf(light.GetShadowPlaneCount(), [&](int i) {
                const auto& plane = *light.GetShadowPlane(i);
                return Text(plane.mEnable, plane.mOrigin, plane.mNormal);
            }));
        KNyxGlobalTimeSettings& times = scene.GetGlobalTimeSettings();
        KTimeSpan timeline;
        times.GetTimelineDefautTimeSpan(timeline);
        Put("time", times.GetTimeMode(), times.GetTimeProtocol(), times.GetSnapOnFrameMode(), timeline);
        Put("markers", times.GetCurrentTimeMarker(), ListOf(times.GetTimeMarkerCount(), [&](int i) {
                const auto& marker = *times.GetTimeMarker(i);
                return Text(marker.mName, marker.mTime, marker.mLoop);
            }));
        const KNyxGlobalCameraSettings& cameras = scene.GetGlobalCameraSettings();
        Put("view", cameras.GetDefaultCamera(), cameras.GetDefaultViewingMode(), cameras.GetCameraSwitcher());
        for (KNyxCamera* camera : {cameras.GetCameraProducerPerspective(), cameras.GetCameraProducerTop(),
                                   cameras.GetCameraProducerBottom(), cameras.GetCameraProducerFront(),
                                   cameras.GetCameraProducerBack(), cameras.GetCameraProducerRight(),
                                   cameras.GetCameraProducerLeft()}) {
            // The name of the camera's node serves as the aspect, so a camera without a node is
            // passed over.
            if (camera && camera->GetNode())
                DescribeHeld(camera->GetNode()->GetName(), camera);
        }
    }

    void DescribeOwn(KNyxDocumentInfo& info)
    {
        Put("texts", info.mTitle, info.mSubject, info.mAuthor, info.mKeywords, info.mRevision, info.mComment);
        DescribeHeld("thumbnail", info.GetSceneThumbnail());
    }

    void DescribeOwn(KNyxThumbnail& thumbnail)
    {
        Put("picture", thumbnail.GetDataFormat(), thumbnail.GetSize(),
            SpanOf(thumbnail.GetThumbnailImage(), int(thumbnail.GetSizeInBytes())));
    }

    // Walks the tree of channels and adds each child's name to the aspect, so the key of a curve
    // holds its path from the top. Channels without keys leave no line, and a null channel ends
    // the descent.
    void DescribeChannel(const std::string& aspect, KFCurveNode* channel)
    {
        if (const KFCurve* curve = channel ? channel->FCurveGet() : nullptr;
            curve && curve->KeyGetCount() > 0)
            Put(aspect, ListOf(curve->KeyGetCount(), [&](int i) { return curve->KeyGet(i); }));
        for (int i = 0; channel && i < channel->GetCount(); ++i)
            DescribeChannel(aspect + " " + channel->Get(i)->GetName(), channel->Get(i));
    }

    void DescribeOwn(KNyxTakeNodeContainer& container)
    {
        for (int i = 0; i < container.GetTakeNodeCount(); ++i) {
            const KNyxTakeNode& take = *container.GetTakeNode(i);
            DescribeChannel("take " + Text(take.GetName()), take.FindKFCurveNode());
        }
    }

    void DescribeOwn(KNyxNode& node)
    {
        Put("look", node.GetShadingMode(), node.mCullingType, node.GetMultiLayer(), node.GetMultiTakeMode());
        Put("uses", node.GetNodeAttribute(), node.GetTarget(), node.GetTargetUp());
        Put("pivots", node.GetRotationPivot(KNyxNode::eSourceSet),
            node.GetScalingPivot(KNyxNode::eSourceSet));
    }

    void DescribeOwn(KNyxPose& pose)
    {
        Put("nodes", ListOf(pose.GetCount(), [&](int i) {
                return Text(pose.GetNode(i), pose.GetMatrix(i), pose.IsLocalMatrix(i));
            }));
    }

    /// What it keeps in a scene of its own, by names.
    void DescribeOwn(KNyxCharacterPose& pose)
    {
        if (!pose.GetRootNode() || !pose.GetCharacter()) // after a read that ended in it
            return;
        // These nodes are told by bare names and not by labels: they belong to the pose's own
        // scene, and GetLabel would mark those that were not collected as "(outside)".
        auto nameOf = [](const KNyxNode* node) { return node ? node->GetName() : "none"; };
        for (KNyxNodeWalk walk(*pose.GetRootNode()); KNyxNode* node = walk.Next();)
            Put("node " + Text(node->GetName()), nameOf(node->GetParent()), node->GetTypeName().Buffer(),
                node->LclTranslation.Get(), node->LclRotation.Get(), node->LclScaling.Get(),
                node->InheritType.Get(), node->GetGlobalFromDefaultTake());
        const KNyxControlSet& controls = pose.GetCharacter()->GetControlSet();
        for (int id = 0; id < eCharacterNodeCount; ++id) {
            if (KNyxCharacterLink link; pose.GetCharacter()->GetCharacterLink(ECharacterNodeId(id), &link))
                Put("link " + Text(id), nameOf(link.mNode), link.mTranslationOffset, link.mRotationOffset,
                    link.mParentRotationOffset, link.mHasRotationSpace);
            if (KNyxControlSetLink link; controls.GetControlSetLink(ECharacterNodeId(id), &link))
                Put("control " + Text(id), nameOf(link.mNode), controls.GetType());
            if (KNyxEffector effector; controls.GetEffector(EEffectorNodeId(id), &effector))
                Put("effector " + Text(id), nameOf(effector.mNode), effector.mShow, effector.mTActive);
        }
    }

    void DescribeOwn(KNyxMarker& marker) { Put("kind", marker.GetType()); }
    void DescribeOwn(KNyxSkeleton& joint) { Put("kind", joint.GetSkeletonType()); }
    void DescribeOwn(KNyxCameraSwitcher& switcher)
    {
        Put("cameras", ListOf(int(switcher.GetCameraNameCount()),
                              [&](int i) { return switcher.GetCameraName(unsigned(i)); }));
    }

    void DescribeElement(const std::string& aspect, KNyxLayerElement* element)
    {
        if (!element)
            return;
        Put(aspect + "name", element->GetName());
        Put(aspect + "modes", element->GetMappingMode(), element->GetReferenceMode());
        Put(aspect + "indices", static_cast<KNyxLayerElementArray&>(element->GetIndexArray()));
        if (auto* textures = dynamic_cast<KNyxLayerElementTexture*>(element))
            Put(aspect + "blending", textures->GetBlendMode(), textures->GetAlpha());
        // User data holds several arrays, each with a name and a type, where the other elements
        // have a single one.
        if (auto* data = dynamic_cast<KNyxLayerElementUserData*>(element)) {
            Put(aspect + "values", data->GetId(), ListOf(data->GetDirectArrayCount(), [&](int i) {
                    return Text(data->GetDataName(i), data->GetDataType(i).GetName(),
                                *data->GetDirectArrayVoid(i));
                }));
        } else {
            Put(aspect + "values", element->GetDirectArray());
        }
    }

    void DescribeOwn(KNyxGeometryBase& geometry)
    {
        Put("points", SpanOf(geometry.GetControlPoints(), geometry.GetControlPointsCount()));
        for (int i = 0; i < geometry.GetLayerCount(); ++i) {
            // Counting starts at 1 and leaves out element type 0. The test for UVs below relies on
            // the order of the enumeration: types after eDiffuseTextures are asked for UVs as
            // well.
            for (int number = 1; number < KNyxLayerElement::eElementTypeCount; ++number) {
                const auto type = KNyxLayerElement::ELayerElementType(number);
                const std::string place = "layer " + Text(i) + " element " + Text(number);
                DescribeElement(place + " | ", geometry.GetLayer(i)->GetLayerElementOfType(type));
                if (type > KNyxLayerElement::eDiffuseTextures)
                    DescribeElement(place + " UV | ", geometry.GetLayer(i)->GetUVs(type));
            }
        }
    }

    void DescribeOwn(KNyxGeometry& geometry)
    {
        KNyxXMatrix pivot;
        Put("pivot", geometry.GetPivot(pivot));
        Put("shapes", ListOf(geometry.GetShapeCount(),
                             [&](int i) { return Text(geometry.GetShapeName(i), geometry.GetShape(i)); }));
    }

    void DescribeOwn(KNyxMesh& mesh)
    {
        const auto polygons = mesh.GetPolygons();
        // Groups are listed only if two neighbouring polygons differ in theirs. A mesh whose
        // polygons all share one group has no such line, whichever group that is.
        if (std::ranges::adjacent_find(polygons, std::not_equal_to(), &KNyxPolygonRecord::mGroup) !=
            polygons.end())
            Put("groups", ListOf(mesh.GetPolygonCount(), [&](int i) { return mesh.GetPolygonGroup(i); }));
        Put("polygons", ListOf(mesh.GetPolygonCount(), [&](int i) {
                return ListOf(mesh.GetPolygonSize(i),
                              [&](int corner) { return mesh.GetPolygonVertex(i, corner); });
            }));
        Put("edges", mesh.GetMeshEdges());
        Put("smoothness", mesh.GetMeshSmoothness(), mesh.GetMeshPreviewDivisionLevels());
    }

    void DescribeOwn(KNyxPatch& patch)
    {
        Put("u", patch.GetPatchUType(), patch.GetUCount(), patch.GetUStep(), patch.GetUClosed(),
            patch.GetUCappedBottom(), patch.GetUCappedTop());
        Put("v", patch.GetPatchVType(), patch.GetVCount(), patch.GetVStep(), patch.GetVClosed(),
            patch.GetVCappedBottom(), patch.GetVCappedTop());
        Put("mode", patch.GetSurfaceMode());
    }

    // Serves KNyxNurb and KNyxNurbsSurface alike, so both are told under the same aspects.
    void DescribeGrid(KNyxNurbsGrid& grid)
    {
        Put("u", grid.GetNurbUType(), grid.GetUCount(), grid.GetUOrder(), grid.GetUStep(),
            SpanOf(grid.GetUKnotVector(), grid.GetUKnotCount()));
        Put("v", grid.GetNurbVType(), grid.GetVCount(), grid.GetVOrder(), grid.GetVStep(),
            SpanOf(grid.GetVKnotVector(), grid.GetVKnotCount()));
        Put("mode", grid.GetSurfaceMode());
    }

    void DescribeOwn(KNyxNurb& nurb)
    {
        DescribeGrid(nurb);
        Put("multiplicities", SpanOf(nurb.GetUMultiplicityVector(), nurb.GetUCount()),
            SpanOf(nurb.GetVMultiplicityVector(), nurb.GetVCount()));
    }

    void DescribeOwn(KNyxNurbsSurface& surface)
    {
        DescribeGrid(surface);
        Put("flipped", surface.GetFlipNormals());
    }

    void DescribeOwn(KNyxNurbsCurve& curve)
    {
        Put("form", curve.GetType(), curve.GetOrder(), curve.GetDimension(),
            SpanOf(curve.GetKnotVector(), curve.GetKnotCount()));
    }

    void DescribeOwn(KNyxTrimNurbsSurface& surface)
    {
        Put("flipped", surface.GetFlipNormals());
        Put("regions",
            ListOf(surface.GetTrimRegionCount(), [&](int i) { return surface.GetBoundaryCount(i); }));
    }

    void DescribeOwn(KNyxSubdiv& subdiv)
    {
        Put("levels", subdiv.GetLevelCount(), subdiv.GetBaseMesh(), subdiv.GetFinestMesh());
    }
    void DescribeOwn(KNyxSkin& skin) { Put("accuracy", skin.GetDeformAccuracy()); }

    void DescribeOwn(KNyxCluster& cluster)
    {
        const int count = cluster.GetControlPointIndicesCount();
        Put("link", cluster.GetLinkMode(), cluster.GetLink(), cluster.GetAssociateModel(),
            cluster.IsTransformParentSet());
        Put("points", SpanOf(cluster.GetControlPointIndices(), count),
            SpanOf(cluster.GetControlPointWeights(), count));
        Put("user data", cluster.GetUserDataID(), cluster.GetUserData());
        // Each getter fills a matrix of its own. All four calls are made before Put reads any
        // result, so a shared matrix could show the last value four times.
        KNyxXMatrix matrices[4];
        Put("matrices", cluster.GetTransformMatrix(matrices[0]), cluster.GetTransformLinkMatrix(matrices[1]),
            cluster.GetTransformAssociateModelMatrix(matrices[2]),
            cluster.GetTransformParentMatrix(matrices[3]));
    }

    void DescribeOwn(KNyxGeometryWeightedMap& map)
    {
        using enum KNyxWeightedMapping::ESet;
        const KNyxWeightedMapping* values = map.GetValues();
        if (!values)
            return;
        // For each source there is a list of its relations, each with the index at the other end
        // and the weight. Their order is part of the text.
        Put("relations", values->GetElementCount(eDestination),
            ListOf(values->GetElementCount(eSource), [&](int source) {
                return ListOf(values->GetRelationCount(eSource, source), [&](int i) {
                    const auto& relation = values->GetRelation(eSource, source, i);
                    return Text(relation.mIndex, relation.mWeight);
                });
            }));
    }

    void DescribeOwn(KNyxTexture& texture)
    {
        Put("file", texture.GetFileName());
        Put("relative file", texture.GetRelativeFileName());
        Put("media", texture.GetMediaName());
        Put("mapping", texture.GetUVTranslation(), texture.GetUVScaling(), texture.GetAlphaSource(),
            texture.GetCroppingLeft(), texture.GetCroppingTop(), texture.GetCroppingRight(),
            texture.GetCroppingBottom(), texture.GetMaterialUse());
    }

    void DescribeOwn(KNyxLayeredTexture& texture)
    {
        KNyxTexture::EBlendMode mode;
        // The loop ends at the first index for which the texture reports no blend mode, and so
        // needs no count.
        for (int i = 0; texture.GetTextureBlendMode(i, mode); ++i)
            Put("blend mode " + Text(i), mode);
    }

    void DescribeOwn(KNyxVideo& video)
    {
        Put("relative file", video.GetRelativeFileName());
        Put("original file", video.GetOriginalFormat(), video.GetOriginalFilename());
        Put("mip maps", video.ImageTextureGetMipMap());
    }

    void DescribeOwn(KNyxBindingTableBase& table)
    {
        Put("entries", ListOf(int(table.GetEntryCount()), [&](int i) {
                const KNyxBindingTableEntry& entry = table.GetEntry(size_t(i));
                return Text(entry.GetSource(), entry.GetEntryType(true), entry.GetDestination(),
                            entry.GetEntryType(false));
            }));
    }

    void DescribeOwn(KNyxCharacter& character)
    {
        const KNyxControlSet& controls = character.GetControlSet();
        Put("controls", controls.GetType(), controls.GetUseAxis());
        for (int id = 0; id < eCharacterNodeCount; ++id) {
            if (KNyxCharacterLink link; character.GetCharacterLink(ECharacterNodeId(id), &link)) {
                // Holds the three switches of the lower limits, then the three of the upper ones,
                // in the order in which the two calls fill them.
                bool isOn[6];
                link.mRotationLimits.GetLimitMinActive(isOn[0], isOn[1], isOn[2]);
                link.mRotationLimits.GetLimitMaxActive(isOn[3], isOn[4], isOn[5]);
                Put("link " + Text(id), link.mNode, link.mTemplateName, link.mTranslationOffset,
                    link.mRotationOffset, link.mScalingOffset, link.mParentRotationOffset);
                Put("link " + Text(id) + " space", link.mHasRotationSpace, link.mPreRotation,
                    link.mPostRotation, link.mRotationOrder, link.mAxisLength, SpanOf(isOn, 6),
                    link.mRotationLimits.GetLimitMin(), link.mRotationLimits.GetLimitMax());
            }
            if (KNyxControlSetLink link; controls.GetControlSetLink(ECharacterNodeId(id), &link))
                Put("control " + Text(id), link.mNode, link.mTemplateName);
        }
        for (int id = 0; id < eEffectorCount; ++id) {
            if (KNyxEffector effector; controls.GetEffector(EEffectorNodeId(id), &effector))
                Put("effector " + Text(id), effector.mNode, effector.mShow, effector.mTActive,
                    effector.mRActive);
        }
    }

    void DescribeOwn(KNyxAnimStack& stack) { DescribeHeld("thumbnail", stack.GetTakeThumbnail()); }

    void DescribeOwn(KNyxAnimCurveKFCurve& curve)
    {
        // Each key is wrapped as a KFCurveKey so that it goes through the same overload of Text as
        // the keys of take channels.
        Put("keys", ListOf(curve.KeyGetCount(), [&](int i) { return KFCurveKey(curve.KeyGet(i).GetKey()); }));
    }

    std::vector<KNyxObject*> mObjects;
    std::map<const KNyxObject*, std::string> mLabels; // empty until it is needed
    std::map<std::string, int> mUses;                 // of labels
    std::string mSubject;
};

// Compares two texts word by word and tells whether they differ in nothing but tiny deviations of
// fractions.
bool DiffersByRounding(const std::string& before, const std::string& after)
{
    std::istringstream first(before), second(after);
    // The single bar makes both reads happen on each turn; a double one would skip the second. The
    // loop runs until both texts are used up, and the words are cleared because a read at the end
    // leaves the old word in place. A longer text thus meets an empty word and differs.
    for (std::string a, b; bool(first >> a) | bool(second >> b); a.clear(), b.clear()) {
        char *aEnd, *bEnd;
        const double x = std::strtod(a.c_str(), &aEnd), y = std::strtod(b.c_str(), &bEnd);
        // A word is a number if strtod consumes all of it; the empty word needs its own test,
        // since it would pass that one. At least one of the two needs a point or an exponent, so
        // whole numbers such as indices and times must match exactly.
        const bool areFractions =
            !a.empty() && !b.empty() && !*aEnd && !*bEnd && (a + b).find_first_of(".e") != a.npos;
        // The tolerance is relative above 1 and absolute below. 1000 and 1000.00000000005 pass,
        // being 5e-11 apart where 1e-10 is allowed; 0.1 and 0.1000000000002 do not, as 2e-13
        // exceeds 1e-13.
        if (a != b && !(areFractions && std::abs(x - y) <= 1e-13 * std::max(1.0, std::abs(x))))
            return false;
    }
    return true;
}

/// Long texts are told from shortly before they differ.
std::string TellChange(const std::string& before, const std::string& after)
{
    const size_t same = size_t(std::ranges::mismatch(before, after).in1 - before.begin());
    // Texts that part at position 100 are shown from 70 on, those that part within the first 60
    // characters from the start. The position lies within both texts, so substr cannot throw.
    const size_t begin = same > 60 ? same - 30 : 0;
    return before.substr(begin, 150) + (DiffersByRounding(before, after) ? " ~> " : " => ") +
           after.substr(begin, 150);
}

} // namespace

KDescription Describe(KNyxObject& object) { return std::move(KDescriber(object).mDescription); }

// Differences for the subjects in the first description come first, in the order of the map, and
// then those found only in the second.
std::vector<std::string> FindDifferences(const KDescription& before, const KDescription& after)
{
    std::vector<std::string> differences;
    for (const auto& [subject, text] : before) {
        const auto other = after.find(subject);
        if (other == after.end())
            differences.push_back(subject + ": " + text + " => none");
        else if (other->second != text)
            differences.push_back(subject + ": " + TellChange(text, other->second));
    }
    for (const auto& [subject, text] : after) {
        if (!before.contains(subject))
            differences.push_back(subject + ": none => " + text);
    }
    return differences;
}

std::string FindSurprises(const KDescription& before, const KDescription& after,
                          const std::vector<KKnownLoss>& losses)
{
    std::vector<std::string> differences = FindDifferences(before, after);
    std::string surprises;
    // A difference is removed by the first loss that matches it, so the order of losses counts:
    // one whose differences were all taken by earlier patterns is reported as no longer so.
    // Patterns are searched in the finished line, where long values are already shortened.
    for (const KKnownLoss& loss : losses) {
        const std::regex pattern(loss.pattern);
        if (!std::erase_if(differences,
                           [&](const std::string& line) { return std::regex_search(line, pattern); }))
            surprises += std::string("No longer so: ") + loss.reason + "\n";
    }
    for (const std::string& line : differences)
        surprises += line + "\n";
    // An empty result means that each difference was expected and each expected loss did occur.
    return surprises;
}

} // namespace nyxsdk_cm_infra
