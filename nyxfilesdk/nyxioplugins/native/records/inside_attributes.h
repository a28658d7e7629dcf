#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"

namespace nyxsdk_cm_infra
{

// Before version 7 the record of a node holds its default attribute, if the kind of that allows it. One that
// several nodes share stands in each of them, and is read once.

/// Null for a subtype whose attributes are objects of their own.
const KObjectKind* FindInsideKind(const char* subtype, ELayout layout);
/// Null for a node whose record holds none.
KNyxNodeAttribute* FindInsideAttribute(KRecordWriter& out, const KNyxNode& node);
/// The first node of the file that holds the object. Null for one that has a record of its own.
KNyxNode* FindHoldingNode(KRecordWriter& out, const KNyxObject& object);

/// Whether files mean the attribute when they connect the source to its node.
bool BelongsToAttribute(const KNyxObject& source, const KNyxObject& attribute);

/// All of the attribute but its properties, which stand among those of the node.
void WriteInsideAttribute(KRecordWriter& out, KNyxNode& node);
/// By which connections and instances know it.
void WriteAttributeNames(KRecordWriter& out, const KNyxObject& attribute);

/// Gives the node the attribute that the subtype in the head tells, and reads the properties of both.
void ReadInsideAttribute(KRecordReader& in, KNyxNode& node);

} // namespace nyxsdk_cm_infra
