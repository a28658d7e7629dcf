// fuzz_seeds FOLDER FILE...: makes many small seeds of the scene that holds everything and of the files.
// Native ones go into FOLDER/binary, ascii and encrypted, the others into a folder named as their extension.
// Small ones run faster, and a change to them more often hits what matters.

#include "nyxfilesdk/nyxsdk.h"
#include "tests/fuzz/record_tree.h"
#include "tests/nyxioplugins/costly_files.h"
#include "tests/nyxioplugins/native/whole_scene.h"
#include "tests/temporary_folder.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>
#include <span>
#include <sstream>

#include <tiffio.h>

using namespace nyxsdk_cm_infra;

namespace
{

// Store indexes this with the form itself, so the order must follow the values of eBinary, eText
// and eEncrypted.
constexpr const char* kForms[] = {"binary", "ascii", "encrypted"};
using KIds = std::set<std::string>; // names before version 7

// Ids may be numbers or, in older files, names. Both become text, so that one set can hold and
// compare them: the number 42 gives "42".
std::string GetId(const KTreeValue& value)
{
    return value.numbers.empty() ? value.text : std::to_string(value.numbers[0]);
}
std::string GetId(const KTreeRecord& object)
{
    return object.values.empty() ? "none" : GetId(object.values[0]);
}

// The values of a connection also hold its kind and perhaps a property, so those that are no id of
// an object are passed over. With objects 1 and 2, "OO,2,1" gives {1, 2}, and "OO,1,0" gives just
// {1}, as the root 0 is not among the objects.
KIds GetEnds(const KTreeRecord& connection, const KIds& objects)
{
    KIds ends;
    for (const KTreeValue& value : connection.values) {
        if (objects.contains(GetId(value)))
            ends.insert(GetId(value));
    }
    return ends;
}

/// The tree with one object and a few that are connected with it, and nothing that the readers can do
/// without.
KRecordTree CutOut(KRecordTree tree, const std::string& id)
{
    tree.parts.children.resize(2);
    tree.parts.children[0].children.clear();
    KTreeRecord& main = tree.GetMainSection();
    std::erase_if(main.children, [](const KTreeRecord& section) { return section.name == "Version5"; });
    KIds objects, kept = {id};
    // Collected before anything is erased: the connections below are judged by the full set, or
    // else an end that was dropped would no longer be seen as one.
    for (const KTreeRecord& object : main.Need("Objects").children)
        objects.insert(GetId(object));
    // One pass in file order, which takes direct neighbours of the object and not theirs. The size
    // is tested before the merge, so with two ends to a connection at most four neighbours join.
    for (const KTreeRecord& connection : main.Need("Connections").children) {
        if (KIds ends = GetEnds(connection, objects); ends.contains(id) && kept.size() < 5)
            kept.merge(ends);
    }
    std::erase_if(main.Need("Objects").children,
                  [&](const KTreeRecord& object) { return !kept.contains(GetId(object)); });
    // A connection stays if all its ends were kept. With {1, 2} kept, one between 1 and 3 goes,
    // while one from 1 to the root stays, since its ends are {1}. The search needs sorted ranges,
    // which the sets give.
    std::erase_if(main.Need("Connections").children, [&](const KTreeRecord& connection) {
        return !std::ranges::includes(kept, GetEnds(connection, objects));
    });
    // Keeps the name and the values of each type and drops its children.
    for (KTreeRecord& type : main.Need("Definitions").children)
        type = {type.name, type.values};
    return tree;
}

// The whole file as bytes, or an empty text if it cannot be opened; StoreForeign relies on that
// for a missing a.mtl.
std::string Load(const std::string& path)
{
    return (std::ostringstream() << std::ifstream(path, std::ios::binary).rdbuf()).str();
}

void Store(const std::string& bytes, const std::filesystem::path& folder)
{
    // Shared by all folders and both overloads, so no seed of a run overwrites another. The next
    // run starts at 1 again and replaces files of the same name.
    static int count = 0;
    std::filesystem::create_directories(folder);
    std::ofstream(folder / std::to_string(++count), std::ios::binary) << bytes;
}

// Writes the tree three times, once per form, each into its own subfolder. It takes a copy because
// it changes the form.
void Store(KRecordTree tree, const std::filesystem::path& folder)
{
    for (auto form : {KRecordTree::eBinary, KRecordTree::eText, KRecordTree::eEncrypted}) {
        tree.form = form;
        Store(tree.Write(), folder / kForms[form]);
    }
}

void StoreWithPieces(const std::string& path, const std::filesystem::path& folder)
{
    // A file that cannot be read as a tree is left out without an error.
    auto tree = KRecordTree::Read(Load(path));
    if (!tree)
        return;
    Store(*tree, folder);
    if (tree->version / 1000 == 6) {
        KRecordTree later = *tree; // the later layout of version 5 has the same sections, and no writer
        later.version = 5800;
        Store(later, folder);
    }
    // The early layout has each model on its own.
    const std::vector<KTreeRecord> sections = tree->GetMainSection().children;
    // From version 6000 on, the condition fails at once and no such piece is made.
    for (size_t i = 0; tree->version < 6000 && i < sections.size(); ++i) {
        KRecordTree piece = *tree;
        piece.GetMainSection().children = {sections[i]};
        Store(piece, folder);
    }
    const std::vector<KTreeRecord> objects = tree->GetMainSection().Need("Objects").children;
    // Files with up to four objects are stored just whole, as a cut-out holds about that many
    // anyway. Five objects give five cut-outs, and thus 15 files in the three forms.
    for (size_t i = 0; objects.size() > 4 && i < objects.size(); ++i)
        Store(CutOut(*tree, GetId(objects[i])), folder);
}

/// Without a format in version 5.
void StoreScenePart(const KScenePart& part, const char* format, const char* version,
                    const std::filesystem::path& folder)
{
    const KTemporaryFolder scratch;
    const std::string path = scratch / "part.nyx";
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, part.name);
    part.add(*scene, scratch / "");
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    KNyxExporter* exporter = KNyxExporter::Create(manager, "");
    if (format)
        exporter->SetFileFormat(manager->GetIOPluginRegistry()->FindWriterIDByDescription(format));
    exporter->SetFileExportVersion(version, {});
    // Without a format the writer is driven directly, and the exporter just passes it the version.
    // Either way a failure throws, and since main does not catch it, the whole run ends;
    // StoreForeign skips instead.
    if (!format) {
        KNyxWriterNyx writer(*manager, exporter, 0);
        if (!writer.FileCreate(path.c_str()) || !writer.Write(scene, writer.GetWriteOptions()))
            throw std::runtime_error(writer.GetLastErrorString());
    } else if (!exporter->Initialize(path.c_str()) || !exporter->Export(scene)) {
        throw std::runtime_error(exporter->GetLastErrorString());
    }
    manager->Destroy();
    StoreWithPieces(path, folder);
}

/// In the other formats, as far as they take it, and in an archive with media.
void StoreForeign(const KScenePart& part, const std::filesystem::path& folder)
{
    const KTemporaryFolder scratch;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, part.name);
    part.add(*scene, scratch / "");
    std::filesystem::create_directories(scratch / "a.qmd/maps");
    // The media hold their own names as text and are no real pictures.
    for (const char* medium : {"a.qmd/near.png", "a.qmd/maps/far.png"})
        std::ofstream(scratch / medium) << medium;
    for (const std::string extension : {"dae", "dxf", "obj", "vts", "nyx"}) {
        const std::string path = scratch / "a." + extension;
        KNyxExporter* exporter = KNyxExporter::Create(manager, "");
        exporter->SetFileFormat(manager->GetIOPluginRegistry()->FindWriterIDByExtension(extension.c_str()));
        if (!exporter->Initialize(path.c_str()) || !exporter->Export(scene))
            continue;
        // A seed for obj is the material text, a form feed and then the object text, so one file
        // carries both. Without a.mtl it starts with the form feed. The nyx file itself is not
        // stored here, just the archive made from it.
        if (extension != "nyx")
            Store((extension == "obj" ? Load(scratch / "a.mtl") + '\f' : "") + Load(path),
                  folder / extension);
        else if (KNyxAssetWriter(*manager).PackageReferenceLibrary(path.c_str(), (scratch / "a.nyz").c_str()))
            Store(Load(scratch / "a.nyz"), folder / "nyz");
    }
    manager->Destroy();
}

/// A picture of 16 by 16 pixels, in one strip or tile.
void StorePicture(int photometric, int compression, bool isTiled, const std::filesystem::path& folder)
{
    const KTemporaryFolder scratch;
    // Tiled pictures are also big-endian BigTIFF files, while those in strips are classic ones in
    // the byte order of the machine. This covers both headers without more loops.
    TIFF* tiff = TIFFOpen((scratch / "a.tif").c_str(), isTiled ? "wb8" : "w");
    const int channels = photometric == PHOTOMETRIC_MINISBLACK  ? 1
                         : photometric == PHOTOMETRIC_SEPARATED ? 4
                                                                : 3;
    // The last two entries depend on the layout: a tile gets its length and width, a strip its row
    // count and, in the free place, an orientation from the bottom up. TIFF wants tile sides that
    // are multiples of 16.
    const std::pair<uint32_t, int> fields[] = {
        {TIFFTAG_IMAGEWIDTH, 16},
        {TIFFTAG_IMAGELENGTH, 16},
        {TIFFTAG_BITSPERSAMPLE, 8},
        {TIFFTAG_SAMPLESPERPIXEL, channels},
        {TIFFTAG_PHOTOMETRIC, photometric},
        {TIFFTAG_COMPRESSION, compression},
        {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
        {isTiled ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, 16},
        {isTiled ? TIFFTAG_TILEWIDTH : TIFFTAG_ORIENTATION, isTiled ? 16 : ORIENTATION_BOTLEFT}};
    for (const auto& [tag, value] : fields)
        TIFFSetField(tiff, tag, value);
    // This tag takes two values, so it does not fit into the table. It must be set before the size
    // is asked for: two pixels share one Cb and one Cr, which makes 16 * 16 * 2 = 512 bytes
    // instead of 768.
    if (photometric == PHOTOMETRIC_YCBCR)
        TIFFSetField(tiff, TIFFTAG_YCBCRSUBSAMPLING, 2, 1);
    std::string pixels(size_t(isTiled ? TIFFTileSize(tiff) : TIFFStripSize(tiff)), 'p');
    (isTiled ? TIFFWriteEncodedTile : TIFFWriteEncodedStrip)(tiff, 0, pixels.data(), tmsize_t(pixels.size()));
    // Closing writes the directory, so the file must not be loaded before.
    TIFFClose(tiff);
    Store(Load(scratch / "a.tif"), folder / "tif");
}

/// Files can name every class, also one that no writer puts into them.
void StoreClass(KNyxSdkManager& manager, const kNyxClassId& classId, const std::filesystem::path& folder)
{
    // Model 1 hangs on the root, and object 2, which names the class, hangs on the model.
    std::ostringstream text;
    text << "; NYX 7.0.0 project file\nDefinitions: {\nObjectType: Model\nObjectType: Thing\n}\n"
         << "Objects: {\nModel: 1 {\n}\nThing: 2, a, " << classId.GetName() << " {\n}\n}\n"
         << "Connections: {\nC: OO,1,0\nC: OO,2,1\n";
    // The instance serves to list the properties of the class. If there is none, or it is no
    // KNyxObject, nothing is stored.
    const auto* object = KNyxCast<KNyxObject>(manager.CreateClass(classId, ""));
    if (!object)
        return;
    for (KNyxProperty property = object->GetFirstProperty(); property.IsValid();
         property = object->GetNextProperty(property)) {
        // Connects the model to the reference properties of object 2. The length is tested before
        // a line is added, so the text may pass 1000 characters by one line, and later properties
        // are left out.
        if (property.GetPropertyHandle().GetType() == eReference && text.tellp() < 1000)
            text << "C: OP,1,2,\"" << property.GetHierarchicalName().Buffer() << "\"\n";
    }
    text << "}\n";
    Store(KRecordTree::Read(text.str()).value(), folder);
}

} // namespace

// Needs at least FOLDER; the files may be missing, which makes the span below empty. A FILE that
// is not native needs an extension, because substr(1) throws on an empty one.
int main(int count, char** arguments)
{
    for (const KScenePart& part : GetSceneParts()) {
        StoreScenePart(part, "NYX 7.0 binary (*.nyx)", "", arguments[1]);
        StoreScenePart(part, nullptr, "", arguments[1]);
        for (const char* version : {"NYX200611", "NYX200900v7"})
            StoreScenePart(part, "NYX binary (*.nyx)", version, arguments[1]);
        StoreForeign(part, arguments[1]);
    }
    for (const std::filesystem::path path : std::span(arguments + 2, arguments + count)) {
        if (path.extension() == ".nyx")
            StoreWithPieces(path, arguments[1]);
        else
            Store(Load(path), std::filesystem::path(arguments[1]) / path.extension().string().substr(1));
    }
    constexpr size_t kLargest = 15'000; // their binary forms are twice as long, and the fuzzers take 32 KB
    for (const KCostlyFile& file : GetCostlyFiles()) {
        int count = file.count;
        // Halves the count until the file fits: if 4000 gives 50,000 bytes and the size grows
        // evenly, 2000 gives 25,000 and 1000 gives 12,500, which is taken. A count of 0 stays 0,
        // so make(0) has to fit, or this never ends.
        while (file.make(count).size() > kLargest)
            count /= 2;
        if (file.extension == std::string_view("nyx"))
            Store(KRecordTree::Read(file.make(count)).value(), arguments[1]);
        else
            Store(file.make(count), std::filesystem::path(arguments[1]) / file.extension);
    }
    // Four colour kinds, four compressions and two layouts make 32 pictures.
    for (int photometric :
         {PHOTOMETRIC_MINISBLACK, PHOTOMETRIC_RGB, PHOTOMETRIC_SEPARATED, PHOTOMETRIC_YCBCR}) {
        for (int compression :
             {COMPRESSION_NONE, COMPRESSION_PACKBITS, COMPRESSION_LZW, COMPRESSION_ADOBE_DEFLATE}) {
            for (bool isTiled : {false, true})
                StorePicture(photometric, compression, isTiled, arguments[1]);
        }
    }
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    // An invalid id asks for the first class, and an invalid answer ends the walk.
    for (kNyxClassId classId; (classId = manager->GetNextNyxClass(classId)).IsValid();)
        StoreClass(*manager, classId, arguments[1]);
    manager->Destroy();
}
