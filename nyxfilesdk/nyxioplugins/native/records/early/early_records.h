#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{

class KNyxStreamOptionsNyxReader;
class KNyxSurfaceMaterial;
class KNyxTakeNodeContainer;
class KNyxTexture;

// What only version 5 has, most of it only in its early layout. There, objects stand at the top level of the
// file or inside the record of their node, which is called "Model", and refer to each other by name.

// The sections of a scene in the open block: nyx5_writer.cpp and nyx5_reader.cpp

void WriteVersion5Scene(KRecordWriter& out);
/// Reads both layouts into a cleared scene. Without options, it reads no takes. False when the file of a take
/// can't be opened.
bool ReadVersion5Scene(KRecordReader& in, const KNyxStreamOptionsNyxReader* options);

// early_model_records.cpp

/// A record for each node below the root of the scene.
void WriteEarlyModels(KRecordWriter& out);
/// Makes the nodes, and connects them to their parents.
void ReadEarlyModels(KRecordReader& in);
/// Makes a member of the scene, and fills the reader's head for it. Null without memory.
KNyxObject* CreateEarlyObject(KRecordReader& in, const kNyxClassId& classId, const KString& storedName,
                              long long id);

// Rows of the table in node_records.cpp, from early_model_records.cpp

/// The names of the animated properties, and the user's properties.
void WriteAnimatedProperties(KRecordWriter& out, const char*, KNyxNode& node);
void WriteEarlyAttribute(KRecordWriter& out, const char* name, KNyxNode& node);
/// Also reads the user's properties of the node.
void ReadEarlyAttribute(KRecordReader& in, const char* name, KNyxNode& node);
/// Sets the properties of the node and its attribute to the values of the channels.
void ReadChannels(KRecordReader& in, const char* name, KNyxNode& node);

// Properties and their channels, also from early_model_records.cpp

/// Writes the value of an animatable property as a channel without keys.
void WriteChannel(KRecordWriter& out, const char* name, std::span<const double> components);
/// The name of the channel for a node's property, which is also the name that readers give the property.
KString GetEarlyChannelName(const KNyxProperty& property);
/// Whether the channel has keys in any take but the default one.
bool HasKeys(const KNyxTakeNodeContainer& object, const char* channelName);
/// Whether a user's property has a value that no channel can hold, such as a text.
bool LosesUserValue(const KNyxNode* node);
/// Calls the function for each property that has any of the flags.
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
/// Also reads the pivots.
void ReadLimits(KRecordReader& in, const char* name, KNyxNode& node);
/// Whether the node has pivots, offsets or an order of rotation that differ from those of a new node.
bool HasPivots(const KNyxNode& node, KNyxNode::EPivotSet set);
/// Whether a limit that is not active has bounds. Such bounds hold all the same.
bool HasInactiveBounds(const KNyxNode& node);
/// Whether the node inherits scalings or blends rotations in another way than the layout has.
bool HasOwnMotionRules(const KNyxNode& node);
/// Whether the node is written with a block of properties, which old programs pass over. In the scene of a
/// pose, a node has it if the pose would look wrong without.
bool HasPropertyBlock(const KRecordWriter& out, const KNyxNode& node);

// early_losses.cpp

/// Warns of values and objects that the early layout can't hold: for each reason, of the first such object.
/// Nodes that were converted for old programs lose less.
void WarnOfEarlyLosses(KRecordWriter& out, bool isConverted = false);

// node_records.cpp

/// Writes the records of its node into the block of a producer camera.
void WriteProducerNode(KRecordWriter& out, KNyxNode& node);

// early_camera_records.cpp

/// Gives cameras the texture behind them, which the oldest files name in place of a picture's file.
void ConnectNamedBackgrounds(KNyxScene& scene);
/// Writes the camera switcher and the names of the cameras that it chooses from.
void WriteSwitcherSection(KRecordWriter& out);
/// Makes the camera switcher, so that takes can name it, if the file has one.
void CreateSwitcher(KRecordReader& in);
void WriteProducerCameras(KRecordWriter& out);
/// Makes the producer cameras if the file has any.
void ReadProducerCameras(KRecordReader& in);

// early_geometry_records.cpp

/// The materials in the record of the node's geometry: those of the node, then those of the geometry alone.
std::vector<KNyxSurfaceMaterial*> ListEarlyMaterials(const KNyxNode& node);

// early_media_records.cpp

void WriteEarlyMaterial(KRecordWriter& out, KNyxSurfaceMaterial& material);
void WriteEarlyTexture(KRecordWriter& out, KNyxTexture& texture);
/// Reads the open record into a member of the scene. Geometries with equal records share the object.
KNyxObject* ReadEarlyMaterial(KRecordReader& in);
KNyxObject* ReadEarlyTexture(KRecordReader& in);
/// Comes before the models, since it gives the media the names by which textures and cameras refer to them.
void WriteEarlyMedia(KRecordWriter& out);
/// Comes after the gobos: textures, cameras and lights that name a medium get its file.
void ReadEarlyMedia(KRecordReader& in);
void WriteGobos(KRecordWriter& out);
void ReadGobos(KRecordReader& in);

// character_records.cpp

void WriteEarlyCharacters(KRecordWriter& out);
void ReadEarlyCharacters(KRecordReader& in);
/// Writes the characters once more, as constraints: the layout has no others.
void WriteEarlyConstraints(KRecordWriter& out);

// pose_records.cpp

/// Writes poses of all kinds and the document info.
void WriteGenericPersistence(KRecordWriter& out);
void ReadGenericPersistence(KRecordReader& in);

} // namespace nyxsdk_cm_infra
