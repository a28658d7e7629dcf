/*
 * Ties animation curves and animation stacks to their records in the native format. Each class has
 * a constant table that pairs record names with a writer and a reader, and BodyOf turns the table
 * into the record body that the rest of the plugin uses. Keys pass straight between the curve and
 * the underlying file, while thumbnails go through shared helpers.
 */
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"

namespace nyxsdk_cm_infra
{
namespace
{

void WriteKeys(KRecordWriter& out, const char*, KNyxAnimCurve& curve) { curve.Store(&out.GetFile()); }
void ReadKeys(KRecordReader& in, const char*, KNyxAnimCurve& curve) { curve.Retrieve(&in.GetFile()); }

constexpr KField<KNyxAnimCurve> kAnimCurveFields[] = {{kProperties, Properties()},
                                                      {"Key", {WriteKeys, ReadKeys}}};

void WriteStackThumbnail(KRecordWriter& out, const char*, KNyxAnimStack& stack)
{
    WriteThumbnail(out, stack.GetTakeThumbnail());
}

void ReadStackThumbnail(KRecordReader& in, const char*, KNyxAnimStack& stack)
{
    stack.SetTakeThumbnail(ReadThumbnail(in));
}

constexpr KField<KNyxAnimStack> kAnimStackFields[] = {
    {kProperties, Properties()}, {"Thumbnail", {WriteStackThumbnail, ReadStackThumbnail}}};

constexpr KRecordBody MakeAnimCurveBody()
{
    KRecordBody body = BodyOf<kAnimCurveFields>();
    // A curve without keys is not worth a record, so this test needs at least one.
    body.isWorthRecord = [](KNyxObject& curve) {
        return static_cast<KNyxAnimCurve&>(curve).KeyGetCount() > 0;
    };
    return body;
}

} // namespace

constinit const KRecordBody kAnimStackBody = BodyOf<kAnimStackFields>();
constinit const KRecordBody kAnimCurveBody = MakeAnimCurveBody();

} // namespace nyxsdk_cm_infra
