#pragma once

namespace nyxsdk_cm_infra
{

class KNyxGeometry;
class KNyxNode;

/// Puts a copy in the place of a geometry that other nodes use as well. Null when there is no memory for it.
KNyxGeometry* GetOwnGeometry(KNyxNode& node, KNyxGeometry& geometry);

} // namespace nyxsdk_cm_infra
