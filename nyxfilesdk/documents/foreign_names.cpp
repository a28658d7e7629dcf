/*
 * Decides which of the files that a scene names may be copied or embedded with it. After a read,
 * the real paths of doubtful names go into a set that the reference manager holds. Before a file
 * goes along, its real path is looked up there, and a noted file must lie in a project of the host
 * or begin like a known medium. Both steps resolve paths in the same way, because the set matches
 * equal texts only. Files that shaders include follow a separate rule that doesn't use the set.
 */
#include "nyxfilesdk/documents/foreign_names.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <libxml/xmlreader.h>

#include <algorithm>
#include <span>

namespace nyxsdk_cm_infra
{
namespace
{

using namespace std::string_view_literals;

// clang-format off
/// What scenes are made of.
constexpr std::string_view kExtensions[] = {
    // pictures
    "png", "jpg", "jpeg", "jpe", "jfif", "jp2", "j2k", "jpx", "jxl", "tif", "tiff", "tx", "tex", "bmp",
    "dib", "gif", "tga", "targa", "psd", "psb", "dds", "hdr", "rgbe", "exr", "iff", "ilbm", "lbm", "sgi",
    "rgb", "rgba", "bw", "pcx", "pct", "pict", "pic", "pnm", "ppm", "pgm", "pbm", "pfm", "xpm", "xbm",
    "ras", "rla", "rpf", "als", "cin", "dpx", "webp", "avif", "heic", "ico", "cur", "svg", "ptx", "ptex",
    "eps", "hdri", "icb", "vda", "vst", "rat", "vrimg", "wdp", "hdp", "jxr", "mng", "jng", "wmf", "emf",
    "map", "ktx", "ktx2", "pvr", "basis", "vtf", "xcf", "kra", "raw", "yuv", "swatch", "ies",
    // videos
    "avi", "mov", "qt", "mp4", "m4v", "mpg", "mpeg", "mpe", "m2v", "wmv", "asf", "mkv", "webm", "flv",
    "swf", "ogv", "3gp", "dv", "mxf", "ifl",
    // sounds
    "wav", "mp3", "ogg", "oga", "opus", "aif", "aiff", "aifc", "au", "snd", "flac", "m4a", "aac", "wma",
    "mid", "midi",
    // point caches
    "mc", "mcx", "pc2", "mdd", "abc", "bgeo", "ptc", "vdb",
    // colour tables
    "cube", "3dl", "lut", "csp", "icc", "icm", "spi1d", "spi3d", "act",
};
// Kept apart from kExtensions because IsPartOfShader accepts these but no pictures, while
// IsCalledLikeMedium accepts both lists.
constexpr std::string_view kShaders[] = {
    "fx", "fxh", "cgfx", "cg", "cgh", "hlsl", "hlsli", "glsl", "glslfx", "vert", "frag", "geom", "comp",
    "tesc", "tese", "vs", "ps", "gs", "vsh", "fsh", "psh", "spv", "sl", "slo", "osl", "oso", "mi", "mtlx",
};
/// What only shaders include.
constexpr std::string_view kShaderHeaders[] = {"h", "hh", "hpp", "inc", "inl"};

// Compares exactly, so the extension must be in lower case and without its dot, like the entries.
// An empty one matches nothing.
bool IsOneOf(std::span<const std::string_view> extensions, const KString& extension)
{
    return std::ranges::find(extensions, extension.View()) != extensions.end();
}

struct KBeginning
{
    // Bytes before the offset are not looked at: "ftyp" at 4 matches whatever the first four bytes
    // are.
    size_t offset;
    // Entries with zero bytes need the sv suffix, since a plain literal would end at the first
    // zero and match too much.
    std::string_view bytes;
};

/// The same by what the files begin with.
constexpr KBeginning kBeginnings[] = {
    {0, "\x89PNG\r\n"sv}, {0, "\xFF\xD8\xFF"sv}, {0, "GIF8"sv}, {0, "II*\0"sv}, {0, "MM\0*"sv},
    {0, "II+\0"sv}, {0, "MM\0+"sv}, {0, "8BPS"sv}, {0, "DDS "sv}, {0, "#?RADIANCE"sv}, {0, "#?RGBE"sv},
    {0, "\x76\x2F\x31\x01"sv}, {0, "\x01\xDA"sv}, {0, "SDPX"sv}, {0, "XPDS"sv}, {0, "\x80\x2A\x5F\xD7"sv},
    {0, "\0\0\0\x0CjP  "sv}, {0, "\xFF\x4F\xFF\x51"sv}, {0, "\xABKTX "sv}, {0, "gimp xcf"sv},
    {0, "\0\0\1\0"sv}, {0, "P5\n"sv}, {0, "P6\n"sv}, {0, "RIFF"sv}, {0, "FORM"sv}, {0, "FOR4"sv},
    {0, "FOR8"sv}, {4, "ftyp"sv}, {4, "moov"sv}, {4, "mdat"sv}, {4, "wide"sv}, {0, "\0\0\1\xBA"sv},
    {0, "\0\0\1\xB3"sv}, {0, "\x30\x26\xB2\x75\x8E\x66\xCF\x11"sv}, {0, "\x1A\x45\xDF\xA3"sv},
    {0, "FLV\1"sv}, {0, "OggS"sv}, {0, "fLaC"sv}, {0, "ID3"sv}, {0, "\xFF\xFB"sv}, {0, ".snd"sv},
    {0, "MThd"sv}, {0, "POINTCACHE2"sv}, {0, "Ogawa"sv},
};
// clang-format on

/// These have no mark, but few kinds and depths.
bool BeginsLikeTarga(std::string_view beginning)
{
    // Width and height take two bytes each and are tested as pairs; the other fields are single
    // bytes.
    constexpr size_t kHeaderSize = 18, kMap = 1, kKind = 2, kWidth = 12, kHeight = 14, kDepth = 16;
    auto isOneOf = [&](size_t place, std::string_view values) {
        return values.find(beginning[place]) != values.npos;
    };
    // The length must be tested first, as the other tests index into the header unchecked. A file
    // of exactly 18 bytes fails, because nothing follows its header. A depth of 24 (\x18) passes,
    // one of 7 doesn't.
    return beginning.size() > kHeaderSize && isOneOf(kMap, "\0\1"sv) &&
           isOneOf(kKind, "\x01\x02\x03\x09\x0A\x0B") && isOneOf(kDepth, "\x08\x0F\x10\x18\x20") &&
           beginning.substr(kWidth, 2) != "\0\0"sv && beginning.substr(kHeight, 2) != "\0\0"sv;
}

bool BeginsLikeMedia(std::string_view beginning)
{
    const bool isBitmap = beginning.starts_with("BM") && beginning.substr(6).starts_with("\0\0\0\0"sv);
    return isBitmap || BeginsLikeTarga(beginning) ||
           std::ranges::any_of(kBeginnings, [&](const KBeginning& kind) {
               // substr throws for an offset beyond the end, hence the test of the length. A
               // beginning that is shorter than the signature just doesn't match.
               return beginning.size() > kind.offset && beginning.substr(kind.offset).starts_with(kind.bytes);
           });
}

/// Whether the text is that of container templates, or describes how shaders are bound.
bool BeginsLikeDescription(std::string_view beginning)
{
    // Most files tested here needn't be XML at all, so errors are kept quiet, and nothing is
    // fetched from the network. The pointer frees the reader on each way out.
    const std::unique_ptr<xmlTextReader, void (*)(xmlTextReader*)> reader(
        xmlReaderForMemory(beginning.data(), int(beginning.size()), nullptr, nullptr,
                           XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING),
        xmlFreeTextReader);
    // Only the first element counts; declarations and comments before it are skipped. As the loop
    // returns there, it doesn't matter that the text may break off later. Binary data makes the
    // read fail, which ends the loop with false.
    while (reader && xmlTextReaderRead(reader.get()) == 1) {
        if (xmlTextReaderNodeType(reader.get()) != XML_READER_TYPE_ELEMENT)
            continue;
        const auto* render = reinterpret_cast<const xmlChar*>("render");
        // The local name comes without a namespace prefix, so "x:templates" counts like
        // "templates".
        const auto* name = reinterpret_cast<const char*>(xmlTextReaderConstLocalName(reader.get()));
        return KString::ViewOf(name) == "templates" ||
               xmlTextReaderMoveToAttribute(reader.get(), render) == 1;
    }
    return false;
}

bool HasContentOfMedium(const KString& path)
{
    constexpr size_t kMostBytes = 64 << 10; // a description may begin with a long comment
    platform::KDiskFile file;
    std::string beginning(kMostBytes, '\0');
    if (!file.Open(path, platform::KDiskFile::eRead))
        return false;
    // Cuts the buffer to the bytes that were read, and to none if the result is negative.
    // Otherwise the zeros that fill the rest would be judged as part of the file.
    beginning.resize(size_t(std::max<int64_t>(file.Read(beginning.data(), beginning.size(), 0), 0)));
    return BeginsLikeMedia(beginning) || BeginsLikeDescription(beginning);
}

/// Takes the path without links, which may lead out of the folder. But keys often lie hidden in the folder of
/// a user, beside whatever he has downloaded.
bool LiesIn(const KString& folder, const KString& realPath)
{
    // The slash at the end keeps "/work/scene2/a" from lying in "/work/scene". If no real folder
    // is found, only the slash is left, which would match any path from the root, so a length of 1
    // is refused.
    const KString realFolder = platform::GetRealFolder(folder) + "/";
    if (realFolder.GetLen() <= 1 || !realPath.View().starts_with(realFolder.View()))
        return false;
    // The search starts at the last slash of the folder, so hidden parts of the folder's own path
    // don't count. For "/u/.proj/", the file "/u/.proj/a" lies in it, but "/u/.proj/.k/a" doesn't.
    return realPath.View().find("/.", realFolder.GetLen() - 1) == std::string_view::npos;
}

// One property may hold several paths, which are split first. The function may get empty names and
// the same name twice, so it has to cope with both.
template <class Function>
void ForEachName(const KNyxObject& object, Function function)
{
    for (const KNyxProperty& property : KNyxXRefManager::GetUrlProperties(object)) {
        for (const KString& name : KNyxXRefManager::SplitUrls(property.Get<KString>()))
            function(name);
    }
    if (object.GetClassId().Is(KNyxClassKind::eNode))
        return;
    if (const auto* texture = KNyxCast<KNyxTexture>(&object)) {
        function(texture->GetFileName());
        function(texture->GetRelativeFileName());
    } else if (const auto* video = KNyxCast<KNyxVideo>(&object)) {
        function(video->GetRelativeFileName());
    } else if (const auto* light = KNyxCast<KNyxLight>(&object)) {
        function(light->FileName.Get());
    } else if (const auto* camera = KNyxCast<KNyxCamera>(&object)) {
        function(camera->GetBackgroundFileName());
    } else if (const auto* container = KNyxCast<KNyxContainer>(&object)) {
        function(container->TemplatePath.Get());
    }
}

} // namespace

bool IsCalledLikeMedium(const KString& name)
{
    KString stem = nyxURI(name).ConvertToFileName(), extension = ExtractFileExtension(stem).Lower();
    // The pictures of a film may be called "a.tga.0001".
    while (!extension.IsEmpty() &&
           extension.View().find_first_not_of("0123456789") == std::string_view::npos) {
        // Drops the number and its dot: "a.tga.0001" becomes "a.tga", whose extension is then
        // looked up. Each round shortens the stem, so "a.001" ends as "a" without an extension and
        // is no medium. "3gp" isn't all digits and stays.
        stem = stem.Left(stem.GetLen() - extension.GetLen() - 1);
        extension = ExtractFileExtension(stem).Lower();
    }
    return IsOneOf(kExtensions, extension) || IsOneOf(kShaders, extension);
}

void NoteForeignFiles(const KNyxDocument& document, uint64_t firstNewId, const std::vector<KString>& folders)
{
    KNyxXRefManager& xrefs = document.GetNyxSdkManager()->GetXRefManager();
    const auto noteNames = [&](const KNyxObject& object, const KNyxDocument* home) {
        ForEachName(object, [&](const KString& name) {
            KString path;
            // Names like those of media aren't noted, since MayGoAlong itself checks whether such
            // a name is a link to something else. A name that leads to no file has nothing to
            // note.
            if (name.IsEmpty() || IsCalledLikeMedium(name) || !xrefs.GetResolvedUrl(name, home, path))
                return;
            // MayGoAlong looks up the same form, so a file is found again even if it is named
            // through another link.
            path = platform::GetRealPath(KFullPath(path));
            if (std::ranges::none_of(folders, [&](const KString& folder) { return LiesIn(folder, path); }))
                xrefs.mForeignFiles.insert(path);
        });
    };
    document.ForEachHeld<KNyxDocument>([&](const KNyxObject& object) {
        // Older objects were there before this read, and their names are not noted.
        if (object.GetUniqueID() < firstNewId)
            return;
        // A relative name counts from the object's own document, which may be one inside the
        // document that was read.
        noteNames(object, object.GetDocument());
        // What stands for a missing original came with the file, and lies in no document.
        if (const KNyxObject* original = object.GetReferenceTo(); original && !original->GetDocument())
            noteNames(*original, object.GetDocument());
    });
}

bool MayGoAlong(const KNyxObject& user, const KString& path)
{
    const KNyxXRefManager& xrefs = user.GetNyxSdkManager()->GetXRefManager();
    const KString full = platform::GetRealPath(KFullPath(path));
    // A stranger's link may be called like a picture.
    const bool isDisguised = IsCalledLikeMedium(path) && !IsCalledLikeMedium(full);
    // Files that are neither noted nor disguised pass here without being opened. A link "a.png"
    // that leads to "id.txt" is disguised, since only its own name is that of a medium, and goes
    // on to the checks below.
    if (full.IsEmpty() || !(isDisguised || xrefs.mForeignFiles.contains(full)))
        return true;
    // Lying in a project of the host is enough, whatever the file holds. The project called
    // sLastMediaProject is left out, so its folder vouches for nothing.
    for (int i = 0; i < xrefs.GetXRefProjectCount(); ++i) {
        if (KString::ViewOf(xrefs.GetXRefProjectName(i)) != KNyxXRefManager::sLastMediaProject &&
            LiesIn(KFullPath(xrefs.GetXRefProjectUrl(i)), full))
            return true;
    }
    // The contents decide last, as this is the only check that reads the file. The status comes
    // first, so that a folder is refused and not opened.
    platform::KFileStatus status;
    return platform::GetStatus(full, status) && status.mIsFile && HasContentOfMedium(full);
}

// Unlike IsCalledLikeMedium, this doesn't drop numbers at the end: "a.fx.001" is no part of a
// shader here.
bool IsPartOfShader(const KString& path)
{
    const KString extension = ExtractFileExtension(path).Lower();
    return IsOneOf(kShaders, extension) || IsOneOf(kShaderHeaders, extension);
}

bool MayGoAlongWithShader(const KString& shader, const KString& path)
{
    const KString full = platform::GetRealPath(KFullPath(path));
    // Judges the real path, so a link "a.h" to "b.txt" elsewhere isn't accepted for its name.
    // Folders below that of the shader count too, but hidden ones don't.
    return IsCalledLikeMedium(full) || IsPartOfShader(full) ||
           LiesIn(ExtractDirectoryFromFilePath(KFullPath(shader)), full);
}

} // namespace nyxsdk_cm_infra
