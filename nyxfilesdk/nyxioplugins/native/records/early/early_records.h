#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{

class KNyxStreamOptionsNyxReader;
class KNyxSurfaceMaterial;
class KNyxTakeNodeContainer;
class KNyxTexture;

// What only version 5 has, most of it only in its early layout, where objects stand at the top level or
// inside their models and know each other by name.

// The sections of a scene in the open block: nyx5_writer.cpp and nyx5_reader.cpp

void WriteVersion5Scene(KRecordWriter& out);
/// In both layouts, into a cleared scene. Without options no takes are read. False when the file of one can't
/// be opened.
bool ReadVersion5Scene(KRecordReader& in, const KNyxStreamOptionsNyxReader* options);

// early_model_records.cpp

/// A record for each node below the root of the scene.
void WriteEarlyModels(KRecordWriter& out);
/// Leaves them connected to their parents.
void ReadEarlyModels(KRecordReader& in);
/// A new member of the scene, which gets the id and the reader's head. Null without memory.
KNyxObject* CreateEarlyObject(KRecordReader& in, const kNyxClassId& classId, const KString& storedName,
                              long long id);

// Rows of a model.

/// The lists of what is animated, and the properties of the user.
void WriteAnimatedProperties(KRecordWriter& out, const char*, KNyxNode& node);
/// In any take but the default one.
bool HasKeys(const KNyxTakeNodeContainer& object, const char* channelName);
void WriteEarlyAttribute(KRecordWriter& out, const char* name, KNyxNode& node);
/// With the properties of the user.
void ReadEarlyAttribute(KRecordReader& in, const char* name, KNyxNode& node);
/// The value of an animatable property, as a curve without keys has it.
void WriteChannel(KRecordWriter& out, const char* name, std::span<const double> components);
/// What the channel of a node's property is called: as readers will call the property.
KString GetEarlyChannelName(const KNyxProperty& property);
/// Such values go to the properties of the node and its attribute.
void ReadChannels(KRecordReader& in, const char* name, KNyxNode& node);
bool LosesUserValue(const KNyxNode* node);
template <class Function>
void ForEachProperty(const KNyxObject& object, eNyxPropertyFlags anyOfFlags, Function function)
{
    KNyxPropertyPage& page = *object.GetPropertyHandle().GetPage();
    for (int id = 0; (id = page.GetMinimumPropertyId(id, false)) != -1;) {
        if (page.GetFlags(id) & anyOfFlags)
            function(KNyxProperty(KNyxPropertyHandle(&page, id)));
    }
}

// early_limits.cpp

void WriteLimits(KRecordWriter& out, const char* name, KNyxNode& node);
/// With the pivots.
void ReadLimits(KRecordReader& in, const char* name, KNyxNode& node);
/// Whether the set has any that place the node or its attribute, or an order of rotation.
bool HasPivots(const KNyxNode& node, KNyxNode::EPivotSet set);
/// In a pose also the nodes whose stance depends on it have one. Old programs pass over it.
bool HasPropertyBlock(const KRecordWriter& out, const KNyxNode& node);
/// Bounds hold without that, too.
bool HasInactiveRanges(const KNyxNode& node);
bool HasOwnMotionRules(const KNyxNode& node);

// early_losses.cpp

/// Of what the layout has no place for, the first object for each reason. Converted nodes lose less.
void WarnOfEarlyLosses(KRecordWriter& out, bool isConverted = false);

// node_records.cpp

/// What the block of a producer camera has of its node.
void WriteProducerNode(KRecordWriter& out, KNyxNode& node);

// early_camera_records.cpp

/// The oldest cameras name the textures behind them in place of a file.
void ConnectNamedBackgrounds(KNyxScene& scene);
/// The cameras that the scene switches between, and its switcher.
void WriteSwitcherSection(KRecordWriter& out);
/// A cleared scene has no switcher. It gets one, which takes can name, when the file tells of one.
void CreateSwitcher(KRecordReader& in);
void WriteProducerCameras(KRecordWriter& out);
/// They are made for a file that has any.
void ReadProducerCameras(KRecordReader& in);

// early_geometry_records.cpp

/// Those that the record of its geometry lists: its own, and behind them what only the geometry was given.
std::vector<KNyxSurfaceMaterial*> ListEarlyMaterials(const KNyxNode& node);

// early_media_records.cpp

void WriteEarlyMaterial(KRecordWriter& out, KNyxSurfaceMaterial& material);
void WriteEarlyTexture(KRecordWriter& out, KNyxTexture& texture);
/// From the open record, as a member of the scene. What several geometries tell alike is made once.
KNyxObject* ReadEarlyMaterial(KRecordReader& in);
KNyxObject* ReadEarlyTexture(KRecordReader& in);
/// Ahead of the models, whose textures and cameras go by the names that it gives.
void WriteEarlyMedia(KRecordWriter& out);
/// After the gobos: textures, cameras and lights that name a medium get its file.
void ReadEarlyMedia(KRecordReader& in);
void WriteGobos(KRecordWriter& out);
void ReadGobos(KRecordReader& in);

// character_records.cpp

void WriteEarlyCharacters(KRecordWriter& out);
void ReadEarlyCharacters(KRecordReader& in);
/// The characters once more, as the only constraints that the layout knows.
void WriteEarlyConstraints(KRecordWriter& out);

// pose_records.cpp

/// Poses of all kinds and the information about the scene.
void WriteGenericPersistence(KRecordWriter& out);
void ReadGenericPersistence(KRecordReader& in);

} // namespace nyxsdk_cm_infra
