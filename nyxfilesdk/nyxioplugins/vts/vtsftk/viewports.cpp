#include "nyxfilesdk/nyxioplugins/vts/vtsftk/record_fields.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

struct KView
{
    int16_t mCode; // in a layout
    uint32_t mTag; // under DEFAULT_VIEW
};

/// By viewtypevts.
constexpr KView kViews[] = {{0, NULL_CHUNK},   {1, VIEW_TOP},   {2, VIEW_BOTTOM}, {3, VIEW_LEFT},
                            {4, VIEW_RIGHT},   {5, VIEW_FRONT}, {6, VIEW_BACK},   {7, VIEW_USER},
                            {-1, VIEW_CAMERA}, {18, NULL_CHUNK}};
constexpr int kViewsOfLayout = 5;

const KView& ViewOf(viewtypevts type) { return kViews[uint32_t(type) < std::size(kViews) ? type : NO_VIEW]; }

template <class Value>
viewtypevts TypeWith(Value KView::*column, Value value)
{
    const KView* view = std::ranges::find(kViews, value, column);
    return view == std::end(kViews) ? NO_VIEW : viewtypevts(view - kViews);
}

bool IsOrthographic(viewtypevts type) { return type >= TOP_VIEW && type <= BACK_VIEW; }

void ReadView(chunkvts* chunk, viewportvts& viewport)
{
    if (const KData<viewportdatavts> view{chunk}) {
        viewport.type = TypeWith(&KView::mCode, view->winview);
        viewport.orthozoom = viewport.userzoom = view->zoom;
        viewport.orthocenter = viewport.usercenter = view->center;
        viewport.horang = view->horang;
        viewport.verang = view->verang;
        SetName(viewport.cameraname, view->cameraname);
    }
}

void AddView(chunkvts* layout, uint32_t tag, const viewportvts& viewport)
{
    auto* view = NewData<viewportdatavts>(Add(layout, tag));
    if (!view)
        return;
    const bool isUser = viewport.type == USER_VIEW, isCamera = viewport.type == CAMERA_VIEW;
    view->flags = 1;
    view->winx = int16_t(viewport.xpos);
    view->winy = int16_t(viewport.ypos);
    view->winwidth = int16_t(viewport.width);
    view->winheight = int16_t(viewport.height);
    view->winview = ViewOf(viewport.type).mCode;
    view->cameraname = DuplicateText(isCamera ? NameIn(viewport.cameraname) : "");
    if (isUser || IsOrthographic(viewport.type)) {
        view->zoom = isUser ? viewport.userzoom : viewport.orthozoom;
        view->center = isUser ? viewport.usercenter : viewport.orthocenter;
    }
    if (ViewOf(viewport.type).mTag != NULL_CHUNK) {
        const viewportvts angles = isUser ? viewport : viewportvts();
        view->horang = angles.horang;
        view->verang = angles.verang;
    }
}

} // namespace

void InitViewportvts(viewportvts** record) { InitRecord(record); }

void ReleaseViewportvts(viewportvts** record)
{
    if (record)
        Free(*record);
}

void ReadViewportLayoutvts(chunkvts* section, viewportvts** viewport)
{
    if (!AreGiven(section, viewport))
        return;
    chunkvts* layout = Child(section, VIEWPORT_LAYOUT);
    if (!layout) {
        *viewport = nullptr;
        return;
    }
    viewportlayoutvts settings = {};
    if (InitRecord(viewport))
        GetValue(layout, &settings);
    // The views stand there twice, in a newer and an older form: after a newer one the older don't count.
    bool hasNewerForm = false;
    int number = 0;
    for (chunkvts* chunk = layout->children; chunk && !errorpendingvts; chunk = chunk->sibling) {
        hasNewerForm |= chunk->tag == VIEWPORT_DATA_3;
        if (chunk->tag == VIEWPORT_SIZE)
            GetValue(chunk, &(*viewport)->xpos);
        else if (chunk->tag == (hasNewerForm ? VIEWPORT_DATA_3 : VIEWPORT_DATA) && number++ == settings.top)
            ReadView(chunk, **viewport);
    }
    if (errorpendingvts)
        Fail(ERR_CODE_20);
}

void PutViewportLayoutvts(chunkvts* section, const viewportvts* viewport)
{
    if (!AreGiven(section, viewport))
        return;
    chunkvts* layout = Renew(section, VIEWPORT_LAYOUT);
    if (auto* settings = NewData<viewportlayoutvts>(layout))
        settings->ready = 1;
    SetValue(Add(layout, VIEWPORT_SIZE), &viewport->xpos);
    for (uint32_t tag : {VIEWPORT_DATA_3, VIEWPORT_DATA})
        for (int i = 0; i < kViewsOfLayout; ++i)
            AddView(layout, tag, *viewport);
}

void ReadDefaultViewvts(chunkvts* mdata, viewportvts* viewport)
{
    chunkvts* holder =
        AreGiven(mdata, viewport) && mdata->tag == MDATA ? Child(mdata, DEFAULT_VIEW) : nullptr;
    chunkvts* chunk = holder ? holder->children : nullptr;
    const viewtypevts type = chunk ? TypeWith(&KView::mTag, chunk->tag) : NO_VIEW;
    viewdatavts view = {};
    if (type == CAMERA_VIEW) {
        kName.mRead(chunk, viewport->cameraname, sizeof(viewport->cameraname));
    } else if (type == NO_VIEW || !GetValue(chunk, &view)) {
        return;
    } else if (type == USER_VIEW) {
        viewport->usercenter = view.target;
        viewport->userzoom = viewport->width / view.width;
        viewport->horang = view.horang;
        viewport->verang = view.verang;
    } else {
        viewport->orthocenter = view.target;
        viewport->orthozoom = viewport->width / view.width;
    }
    viewport->type = type;
}

void PutDefaultViewvts(chunkvts* mdata, const viewportvts* viewport)
{
    if (!AreGiven(mdata, viewport) || mdata->tag != MDATA)
        return;
    chunkvts* holder = Renew(mdata, DEFAULT_VIEW);
    const uint32_t tag = ViewOf(viewport->type).mTag;
    const bool isUser = tag == VIEW_USER;
    const viewdatavts view = {isUser ? viewport->usercenter : viewport->orthocenter,
                              viewport->width / (isUser ? viewport->userzoom : viewport->orthozoom),
                              viewport->horang, viewport->verang, 0};
    if (tag == VIEW_CAMERA)
        SetText(Add(holder, tag), NameIn(viewport->cameraname));
    else if (tag != NULL_CHUNK)
        SetValue(Add(holder, tag), &view);
}

void GetViewportvts(databasevts* db, viewportvts** record)
{
    if (!AreGiven(record) || !IsUsable(db))
        return;
    chunkvts* keyframer = Child(db->topchunk, KFDATA);
    ReadIfFound(ReadViewportLayoutvts, keyframer ? keyframer : FindSection(db, MDATA), record);
}

void PutViewportvts(databasevts* db, const viewportvts* record)
{
    if (!AreGiven(record) || !IsUsable(db))
        return;
    for (uint32_t tag : {MDATA, KFDATA}) {
        if (chunkvts* section = FindOrAddSection(db, tag)) {
            PutViewportLayoutvts(section, record);
            PutDefaultViewvts(section, record);
        }
    }
}

void CopyViewportvts(databasevts* destination, databasevts* source)
{
    if (!CanCopy(destination, source))
        return;
    FindOrAddSection(destination, MDATA);
    FindOrAddSection(destination, KFDATA);
    CopyChildren(destination, Child(source->topchunk, MDATA), {VIEWPORT_LAYOUT, DEFAULT_VIEW});
    CopyChildren(destination, Child(source->topchunk, KFDATA), {VIEWPORT_LAYOUT});
}

} // namespace nyxsdk_cm_infra
