// Meshes and materials as text.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/printer.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/record_fields.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// One flag of a mesh, for both outputs: mName goes into the comments of the C source, mLabel into
// the readable dump. The labels are printed back to back, so they carry their own separating
// space.
struct KObjectFlag
{
    uint8_t meshvts::*mMember;
    const char *mName, *mLabel;
};

// The order here is the order of output in both dumps, and it follows the declaration of the flags
// in meshvts.
constexpr KObjectFlag kObjectFlags[] = {
    {&meshvts::ishidden, "ishidden", "ishidden "}, {&meshvts::isvislofter, "isvislofter", "vislofter "},
    {&meshvts::ismatte, "ismatte", "ismatte "},    {&meshvts::isnocast, "isnocast", "isnocast "},
    {&meshvts::isfast, "isfast", "isfast "},       {&meshvts::isnorcvshad, "isnorcvshad", "isnorcvshad "},
    {&meshvts::isfrozen, "isfrozen", "isfrozen"}};

/// Empty for a value without a word.
const char* WordOf(int32_t value, std::initializer_list<const char*> words)
{
    // The cast turns a negative value into a huge one, so a single comparison rejects both ends:
    // -1 becomes 4294967295 and gives the empty word.
    return uint32_t(value) < words.size() ? words.begin()[value] : "";
}

// The groups to loop over. A null matarray gives an empty span even if nmats is not 0, so callers
// need no check of their own.
std::span<const objmatvts> GroupsOf(const meshvts& mesh)
{
    return {mesh.matarray, mesh.matarray ? mesh.nmats : 0u};
}

/// The elements and the end of an array whose declaration was printed.
template <class Element, class PrintElement>
void PrintElements(KPrinter& print, const Element* elements, size_t count, size_t perLine,
                   PrintElement printElement)
{
    // The comma goes before the line break. With perLine 2, elements 0, 2 and 4 start new lines
    // and element 1 follows element 0 after a comma. A count of 0 leaves only the closing brace.
    for (size_t i = 0; i < count; ++i) {
        print("%s%s", {i ? ", " : "", i % perLine ? "" : "\n   "});
        printElement(elements[i]);
    }
    print("\n};\n\n");
}

// Declares the arrays that PrintSourceOfRecord later refers to. Both build the names from the
// prefix and the same suffixes (verts, texts, face, smooth, mats), so a suffix must change in both
// places. An array that is null gets no declaration.
void PrintSourceOfArrays(KPrinter& print, const meshvts& mesh, const char* prefix)
{
    if (mesh.vertexarray) {
        print("pointvts %sverts[%i] = {", {prefix, mesh.nvertices});
        PrintElements(print, mesh.vertexarray, mesh.nvertices, 2, [&](pointvts p) {
            print("{%f, %f, %f}", {p.x, p.y, p.z});
        });
    }
    if (mesh.textarray) {
        print("textvertvts %stexts[%i] = {", {prefix, mesh.ntextverts});
        PrintElements(print, mesh.textarray, mesh.ntextverts, 3, [&](textvertvts p) {
            print("{%f, %f}", {p.u, p.v});
        });
    }
    if (mesh.facearray) {
        print("facevts %sface[%i] = {", {prefix, mesh.nfaces});
        PrintElements(print, mesh.facearray, mesh.nfaces, 2, [&](facevts face) {
            print("{%i, %i, %i, 0x%x}", {face.vert0, face.vert1, face.vert2, face.flag});
        });
    }
    // The masks have no count of their own: there is one for each face.
    if (mesh.smootharray) {
        print("ulongvts %ssmooth[%i] = {", {prefix, mesh.nfaces});
        PrintElements(print, mesh.smootharray, mesh.nfaces, 4, [&](ulongvts mask) { print("0x%x", {mask}); });
    }
    // The face lists come before the mats table because its rows name them. The position of the
    // group in matarray makes each name unique: with the prefix "box", the third group gets
    // boxfal2.
    for (const objmatvts& group : GroupsOf(mesh)) {
        if (group.facelist) {
            print("ushortvts %sfal%i[%i] = {", {prefix, &group - mesh.matarray, group.nfaces});
            PrintElements(print, group.facelist, group.nfaces, 6,
                          [&](ushortvts face) { print("%u", {face}); });
        }
    }
    // Without groups no mats array is declared, and the record then has NULL in its place.
    if (GroupsOf(mesh).empty())
        return;
    print("objmatvts %smats[%i] = {\n", {prefix, mesh.nmats});
    // A group without a face list was given no fal array above, so its row says NULL. That format
    // has two conversions and leaves the last two values unused.
    for (const objmatvts& group : GroupsOf(mesh))
        print(group.facelist ? "   {\"%s\", %i, %sfal%i},\n" : "   {\"%s\", %i, NULL},\n",
              {NameIn(group.name), group.nfaces, prefix, &group - mesh.matarray});
    print("\n};\n\n");
}

void PrintSourceOfMatrix(KPrinter& print, const char* indent, const char* name, const float* matrix)
{
    print("%s{ /* %s[12] */", {indent, name});
    // Four numbers to a line is layout only; the order is that of the array, from 0 to 11.
    for (int i = 0; i < 12; i += 4)
        print("\n%s   %f, %f, %f, %f, ", {indent, matrix[i], matrix[i + 1], matrix[i + 2], matrix[i + 3]});
    print("\n%s},\n", {indent});
}

// The generated initializer is positional and the names are mere comments in it, so these lines
// must keep the order of the members of meshmapvts.
void PrintSourceOfMap(KPrinter& print, const meshmapvts& map)
{
    const auto value = [&](const char* name, float number) {
        print("      %f, /* map.%s */\n", {number, name});
    };
    print("   { /* map */\n      %i, /* map.maptype */\n", {map.maptype});
    value("tilex", map.tilex);
    value("tiley", map.tiley);
    value("cenx", map.cenx);
    value("ceny", map.ceny);
    value("cenz", map.cenz);
    value("scale", map.scale);
    PrintSourceOfMatrix(print, "      ", "map.matrix", map.matrix);
    value("pw", map.pw);
    value("ph", map.ph);
    value("ch", map.ch);
    print("   },\n");
}

// Writes the initializer of the mesh itself. It has to come after PrintSourceOfArrays, whose
// arrays it names.
void PrintSourceOfRecord(KPrinter& print, const meshvts& mesh, const char* prefix)
{
    const auto number = [&](const char* name, int value) { print("   %i, /* %s */\n", {value, name}); };
    // Names an array by prefix and suffix, or writes NULL without the prefix if the block is null.
    const auto array = [&](const char* name, const void* block, const char* suffix) {
        print("   %s%s, /* %s */\n", {block ? prefix : "", block ? suffix : "NULL", name});
    };
    print("meshvts %s = {\n   {", {prefix});
    // The name is spelled from the prefix, not from mesh.name, as character literals: "box" gives
    // 'b','o','x'. The view of length 1 stops %s after a single letter.
    for (const char* letter = prefix; *letter; ++letter)
        print(letter == prefix ? "'%s'" : ",'%s'", {std::string_view(letter, 1)});
    print("}, /* name */\n");
    for (const KObjectFlag& flag : kObjectFlags)
        number(flag.mName, mesh.*flag.mMember);
    number("nvertices", mesh.nvertices);
    array("vertexarray", mesh.vertexarray, "verts");
    number("ntextverts", mesh.ntextverts);
    array("textarray", mesh.textarray, "texts");
    number("usemapinfo", mesh.usemapinfo);
    PrintSourceOfMap(print, mesh.map);
    PrintSourceOfMatrix(print, "   ", "locmatrix", mesh.locmatrix);
    number("nfaces", mesh.nfaces);
    array("facearray", mesh.facearray, "face");
    array("smootharray", mesh.smootharray, "smooth");
    number("useboxmap", mesh.useboxmap);
    print("   { /* boxmap */\n");
    for (const auto& name : mesh.boxmap)
        print("      \"%s\",\n", {NameIn(name)});
    print("   },\n");
    number("meshcolor", mesh.meshcolor);
    number("nmats", mesh.nmats);
    // With nmats 0 no mats array was declared, even if matarray is set, so the pointer is dropped
    // here to get NULL.
    array("matarray", mesh.nmats ? mesh.matarray : nullptr, "mats");
    number("procsize", mesh.procsize);
    print("   \"%s\", /* procname */\n", {NameIn(mesh.procname)});
    print(mesh.procdata ? "   %sproc /* procdata */\n};\n" : "   NULL /* procdata */\n};\n", {prefix});
}

// Lists the groups that at least one face uses. The caller makes sure that smootharray is not
// null.
void PrintSmoothing(KPrinter& print, const meshvts& mesh)
{
    ulongvts used = 0;
    for (ulongvts mask : std::span(mesh.smootharray, mesh.nfaces))
        used |= mask;
    print("Smooth groups assigned to mesh: ");
    // Bit n stands for group n, counted from 0. Masks 0x1 and 0x5 combine to 0x5, which prints "0
    // 2 ".
    for (int group = 0; group < 32; ++group)
        print(used >> group & 1 ? "%i " : "", {group});
    print("\n");
}

void PrintMaps(std::FILE* stream, const materialvts& material)
{
    KPrinter print(stream);
    // The dump has its own order: the reflection map is near the end of the table but has place 6.
    // The result of the search is used unchecked, so the places in kMaterialMaps must cover 0 to
    // its size minus 1 without a gap.
    for (int place = 0; place < int(std::size(kMaterialMaps)); ++place) {
        const KMaterialMap& row = *std::ranges::find(kMaterialMaps, place, &KMaterialMap::mPlaceInDump);
        const texturemapvts& map = material.*row.mMember;
        if (!map.name[0])
            continue;
        print("%s contents:\n", {row.mHeading});
        // A reflection map is cut down to name and strength; the other maps go through the full
        // dump. That one has its own printer on the same stream, which works because both finish
        // their lines before the other writes.
        if (row.mTag == MAT_REFLMAP)
            print("   Name: %s\n   Strength: %f\n", {NameIn(map.name), map.percent});
        else
            DumpTextureMapvts(stream, &map);
        // The strength of a bump map is printed a second time under this label. For other maps the
        // format is empty, so nothing is written.
        print(row.mTag == MAT_BUMPMAP ? "   R3 Bump of %f\n" : "", {map.percent});
    }
}

} // namespace

void DumpMeshSourcevts(std::FILE* stream, const meshvts* mesh, const char* prefix)
{
    // The printer only stores the stream when it is made, so it can be created before the
    // arguments are checked.
    if (KPrinter print(stream); AreGiven(stream, mesh, prefix)) {
        PrintSourceOfArrays(print, *mesh, prefix);
        PrintSourceOfRecord(print, *mesh, prefix);
    }
}

void DumpMapInfovts(std::FILE* stream, const meshmapvts* map)
{
    if (KPrinter print(stream); AreGiven(stream, map)) {
        print("Mapping info:\n");
        print.PrintMapInfo(*map);
    }
}

void DumpMeshvts(std::FILE* stream, const meshvts* mesh)
{
    if (!AreGiven(stream, mesh))
        return;
    KPrinter print(stream);
    print("Meshvts structure contents:\n\nName: %s\nObject Flags: ", {NameIn(mesh->name)});
    // An unset flag prints an empty format. The line stays open until the newline that starts the
    // next print.
    for (const KObjectFlag& flag : kObjectFlags)
        print(mesh->*flag.mMember ? flag.mLabel : "");
    print("\nNumber of vertices: %i\nNumber of texture coords: %i\n", {mesh->nvertices, mesh->ntextverts});
    // The mapping is printed by a second printer, which starts at a line start because the text
    // before it ended with a newline.
    if (mesh->usemapinfo)
        DumpMapInfovts(stream, &mesh->map);
    print("Mesh Matrix:\n");
    print.PrintMatrix(mesh->locmatrix);
    print("Number of faces: %i\nMesh Color: %i\n", {mesh->nfaces, mesh->meshcolor});
    print(GroupsOf(*mesh).empty() ? "No materials assigned to mesh.\n" : "Materials assigned to mesh:\n");
    for (const objmatvts& group : GroupsOf(*mesh))
        print("%s\n", {NameIn(group.name)});
    if (mesh->smootharray)
        PrintSmoothing(print, *mesh);
    if (mesh->useboxmap) {
        print("Box mapping assignment:\n");
        for (const auto& name : mesh->boxmap)
            print("%s\n", {NameIn(name)});
    }
    print(mesh->procname[0] ? "Stand-in procedure: %s\n" : "", {NameIn(mesh->procname)});
}

void DumpMaterialvts(std::FILE* stream, const materialvts* record)
{
    if (!AreGiven(stream, record))
        return;
    const materialvts& material = *record;
    KPrinter print(stream);
    const auto color = [&](const char* label, fcolorvts c) {
        print("%s: r: %f, g: %f, b: %f\n", {label, c.r, c.g, c.b});
    };
    print("Materialsvts structure contents:\n\nName: %s\n", {NameIn(material.name)});
    color("Ambient", material.ambient);
    color("Diffuse", material.diffuse);
    color("Specular", material.specular);
    print("Shininess: %f Shininess Strength: %f\n", {material.shininess, material.shin2pct});
    // Both formats take the same value, so the blur is shown even when it is switched off. The
    // falloff below works the same way.
    print(material.userefblur ? "Using blur of %f\n" : "Not using blur, but its set to %f\n",
          {material.refblur});
    print("Transparency: %f\n", {material.transparency});
    print(material.usexpfall ? "Using transparency falloff of %f\n"
                             : "Not using transparency falloff, but is set to %f\n",
          {material.xpfall});
    print(material.selfillum ? "Self Illumination: %f\n" : "", {material.selfilpct});
    print(material.wire ? "Wire frame size: %f\n" : "", {material.wiresize});
    // The value is the index into the words: 3 gives Phong. A value outside 0 to 4 leaves the
    // style blank.
    print("Shading Style: %s\n", {WordOf(material.shading, {"Wire", "Flat", "Gouraud", "Phong", "Metal"})});
    print(material.twoside ? "Two Sided\n" : "");
    print("%s Transparency\n", {material.additive ? "Additive" : "Subtractive"});
    print(material.facemap ? "Using face mapping\n" : "");
    print(material.phongsoft ? "Using phong softening\n" : "");
    if (material.useacubic) {
        print("Cubic Reflection Mapping Parameters: \n\n   Flags:");
        print(material.firstframeonly ? " [First Frame Only]" : "");
        // " None" appears only if both flags are off. With firstframeonly alone the empty text is
        // chosen, since that flag has already been printed.
        print(material.flatmirror ? " [Flat Mirror]" : material.firstframeonly ? "" : " None");
        print("\n   Map size: %i\n   Nth frame: %i\n", {material.mapsize, material.nthframe});
    }
    PrintMaps(stream, material);
}

void DumpTextureMapvts(std::FILE* stream, const texturemapvts* map)
{
    if (!AreGiven(stream, map))
        return;
    // The indent sets these lines off from the heading that PrintMaps writes without one.
    KPrinter print(stream, "   ");
    const auto tint = [&](const char* label, fcolorvts c) {
        print("%s tint r: %f g: %f b: %f\n", {label, c.r, c.g, c.b});
    };
    print("Name: %s\nStrength: %f\n", {NameIn(map->name), map->percent});
    // The empty first word fills index 0, so that 1 gives Tile, 2 Decal and 3 Both.
    print("Tiling: %s\n", {WordOf(map->tiling, {"", "Tile", "Decal", "Both"})});
    print(map->ignorealpha ? "Ignoring Alpha Channel\n" : "");
    print("%s Map Filtering\nMap Blurring of %f\n",
          {map->filtering ? "Summed Array" : "Pyramidal", map->texblur});
    print(map->mirrored ? "Map is mirrored\n" : "");
    print(map->negative ? "Map is negative\n" : "");
    print("Scaling u: %f v: %f\nOffset u: %f v: %f\nRotation angle: %f\n",
          {map->uscale, map->vscale, map->uoffset, map->voffset, map->ang});
    print("Image source from %s\n", {WordOf(map->source, {"map RGB", "map alpha", "RGB lumanence tint",
                                                          "alpha channel tint", "RGB component tint"})});
    // The five tints are printed whatever the source is, including those that the chosen source
    // does not name.
    tint("First", map->col1);
    tint("Second", map->col2);
    tint("Red", map->rcol);
    tint("Green", map->gcol);
    tint("Blue", map->bcol);
}

} // namespace nyxsdk_cm_infra
