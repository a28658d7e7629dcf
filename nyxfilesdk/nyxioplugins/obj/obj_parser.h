#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_content.h"

#include <functional>

namespace nyxsdk_cm_infra
{

class KLineReader;
class KObjMaterials;
struct KObjSurf;

/// Gets each surface when its block ends, with the name of its group. Null stands for one that gives no node.
using KObjSurfaceHandler = std::function<void(const KObjSurf* surface, const std::string& group)>;

/// Reads all lines of an OBJ file. What is passed over, and the line at which it fails, go into the message.
bool ParseObj(KLineReader& lines, KObjContent& content, KObjMaterials& materials,
              const KObjSurfaceHandler& addSurface, KString& message);

} // namespace nyxsdk_cm_infra
