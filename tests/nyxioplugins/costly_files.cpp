/*
 * Makes the texts of small native and COLLADA files in which one kind of thing is repeated many
 * times, for measuring how the time to read them grows. Repeat produces the equal parts,
 * MakeNative and MakeCollada put the frame of a valid file around them, and the table at the end
 * joins each maker with its extension and a count. The makers only return text; writing it to disk
 * is left to the caller.
 */
#include "tests/nyxioplugins/costly_files.h"

#include <algorithm>

namespace
{

/// The text for each number from 0 on, in which "#" stands for the number.
std::string Repeat(int count, const std::string& pattern)
{
    // Repeat(2, "a#;") gives "a0;a1;". Every "#" is replaced, so a pattern that needs a real one
    // must use another sign and exchange it afterwards.
    std::string text;
    for (int i = 0; i < count; ++i) {
        for (char next : pattern)
            next == '#' ? text += std::to_string(i) : text += next;
    }
    return text;
}

std::string MakeNative(int version, const std::string& objects, const std::string& connections,
                       const std::string& more = "")
{
    // The first two digits of the version make the heading: 7000 gives "7.0.0" and 6100 gives
    // "6.1.0". The text in "more" goes before the definitions in version 7000 and after the
    // connections otherwise, and "objects" has to end with a line break, as the closing brace
    // follows directly.
    const std::string number = std::to_string(version);
    return "; NYX " + number.substr(0, 1) + "." + number.substr(1, 1) +
           ".0 project file\nNYXHeaderExtension: {\nNYXHeaderVersion: 1003\nNYXVersion: " + number + "\n}\n" +
           (version == 7000 ? more : "") +
           "Definitions: {\nObjectType: \"Model\"\nObjectType: \"Geometry\"\nObjectType: \"Material\"\n"
           "ObjectType: \"Texture\"\nObjectType: \"Container\"\n}\nObjects: {\n" +
           objects + "}\nConnections: {\n" + connections + "}\n" + (version == 7000 ? "" : more);
}

std::string MakeFolders(int count)
{
    // The template name becomes "a.a.a.b" for a count of 3, one step deeper for each, so the
    // length of a single name grows with the count.
    return MakeNative(6100,
                      "Container: \"Container::a\", \"Container\" {\nVersion: 100\nProperties60: {\n"
                      "Property: \"templateName\", \"KString\", \"\", \"" +
                          Repeat(count, "a.") + "b\"\n}\nContent: , \"eA==\"\n}\n",
                      "");
}

std::string MakeItems(int count)
{
    // One enumeration with the items "0~1~2~" and so on, followed by a tenth as many properties of
    // the same name. With a count of 2000 there are 200 of these, and handling the whole list
    // again for each would cost 400,000 steps.
    return MakeNative(
        7000,
        "Model: 1, \"Model::a\", \"Null\" {\nProperties70: {\nP: \"e\", \"enum\", \"\", \"U\",1,\"" +
            Repeat(count, "#~") + "\"\n" + Repeat(count / 10, "P: \"e\", \"enum\", \"\", \"U\",2,\"1\"\n") +
            "}\n}\n",
        "");
}

/// The channels are those of others.
std::string MakeShapes(int count)
{
    // The shapes are called s0, s1 and so on, the channels x0, x1 and so on. No channel finds its
    // shape, so a plain search runs through all shapes for every channel.
    return MakeNative(6100,
                      "Model: \"Model::a\", \"Mesh\" {\nVersion: 232\nVertices: 0,0,0,1,0,0,0,1,0\n"
                      "PolygonVertexIndex: 0,1,-3\n" +
                          Repeat(count, "Shape: \"Shape::s#\" {\nIndexes: 0\nVertices: 1,1,1\n}\n") + "}\n",
                      "",
                      "Takes: {\nCurrent: \"t\"\nTake: \"t\" {\nModel: \"Model::a\" {\n" +
                          Repeat(count, "Channel: \"x# (Shape)\" {\nDefault: 1\n}\n") + "}\n}\n}\n");
}

/// Each node is an instance of the one before.
std::string MakeMaterials(int count)
{
    // The digit 3 before the number keeps the ids distinct: 30, 31 up to 3499 for a count of 500.
    // No connection uses them.
    return MakeNative(7000, Repeat(count, "Material: 3#, \"Material::m#\", \"\" {\n}\n"), "");
}

std::string MakeAttributes(int count)
{
    // The names a0, a1 and so on all differ, as XML allows no attribute twice in one tag, and a
    // reader has to check just that.
    return "<COLLADA xmlns=\"http://www.collada.org/2005/11/COLLADASchema\" version=\"1.4.1\"" +
           Repeat(count, " a#=\"\"") + "/>";
}

std::string MakeCollada(const std::string& libraries)
{
    // The libraries must contain a visual scene with the id "s", which the end of the file refers
    // to.
    return "<COLLADA xmlns=\"http://www.collada.org/2005/11/COLLADASchema\" version=\"1.4.1\"><asset/>" +
           libraries + "<scene><instance_visual_scene url=\"#s\"/></scene></COLLADA>";
}

/// Their sampler lies in another animation.
std::string MakeChannels(int count)
{
    // All channels aim at the X of the same translation, and the animation with the sampler comes
    // before the one that holds them.
    return MakeCollada(
        "<library_visual_scenes><visual_scene id=\"s\"><node id=\"n\"><translate sid=\"t\">0 0 0</translate>"
        "</node></visual_scene></library_visual_scenes><library_animations><animation><sampler id=\"a\"/>"
        "</animation><animation>" +
        Repeat(count, "<channel source=\"%a\" target=\"n/t.X\"/>") + "</animation></library_animations>");
}

/// Each instance of the mesh would have them all.
std::string MakeUnusedMaterials(int count)
{
    // "%" takes the place of the "#" in the reference, which Repeat would turn into a number.
    std::string nodes = Repeat(count, "<node><instance_geometry url=\"%g\"><bind_material><technique_common/>"
                                      "</bind_material></instance_geometry></node>");
    std::ranges::replace(nodes, '%', '#');
    // The list of names stands once in the geometry, while the nodes refer to it count times. With
    // a count of 200, giving each instance all names would make 40,000 materials.
    return MakeCollada(
        "<library_geometries><geometry id=\"g\"><mesh><source id=\"p\"><float_array id=\"f\" count=\"3\">"
        "0 0 0</float_array><technique_common><accessor source=\"#f\" count=\"1\" stride=\"3\"/>"
        "</technique_common></source><vertices id=\"v\"><input semantic=\"POSITION\" source=\"#p\"/>"
        "</vertices><triangles><input semantic=\"VERTEX\" source=\"#v\" offset=\"0\"/><p>0 0 0</p>"
        "</triangles></mesh><extra><technique profile=\"ZARN\"><materials>" +
        Repeat(count, " m#") +
        "</materials></technique></extra></geometry></library_geometries><library_visual_scenes>"
        "<visual_scene id=\"s\">" +
        nodes + "</visual_scene></library_visual_scenes>");
}

/// All have the same name, in folders of their own.
std::string MakePictures(int count)
{
    // Polygon i gets material i. For a count of 2 the indices are "0,1" and the polygons
    // "0,1,-3,0,1,-3", two triangles on the same three points.
    std::string indices, polygons;
    for (int i = 0; i < count; ++i) {
        indices += (i ? "," : "") + std::to_string(i);
        polygons += i ? ",0,1,-3" : "0,1,-3";
    }
    // Materials have ids that start with 3 and textures ids that start with 4, so they cannot meet
    // each other or the ids 1 and 2. The pictures are "0/a.png", "1/a.png" and so on, so copies in
    // a single folder would all want the same name.
    return MakeNative(7000,
                      "Model: 1, \"Model::a\", \"Mesh\" {\nProperties70: {\nP: \"DefaultAttributeIndex\", "
                      "\"int\", \"Integer\", "
                      "\"\",0\n}\n}\nGeometry: 2, \"Geometry::\", \"Mesh\" {\nVertices: "
                      "0,0,0,1,0,0,0,1,0\nPolygonVertexIndex: " +
                          polygons +
                          "\nLayerElementMaterial: 0 {\nVersion: 101\nMappingInformationType: \"ByPolygon\"\n"
                          "ReferenceInformationType: \"IndexToDirect\"\nMaterials: " +
                          indices +
                          "\n}\nLayer: 0 {\nVersion: 100\nLayerElement: {\nType: "
                          "\"LayerElementMaterial\"\nTypedIndex: 0\n}\n}\n}\n" +
                          Repeat(count, "Material: 3#, \"Material::m#\", \"\" {\n}\n"
                                        "Texture: 4#, \"Texture::t#\", \"\" {\nFileName: \"#/a.png\"\n}\n"),
                      "C: \"OO\",1,0\nC: \"OO\",2,1\n" +
                          Repeat(count, "C: \"OO\",3#,1\nC: \"OP\",4#,3#, \"DiffuseColor\"\n"));
}

// clang-format off
constexpr KCostlyFile kCostlyFiles[] = {
    {"folders of a template",         "nyx", 300,  MakeFolders},
    {"items of an enumeration",       "nyx", 2000, MakeItems},
    {"shapes and channels of others", "nyx", 300,  MakeShapes},
    {"materials",                     "nyx", 500,  MakeMaterials},
    {"attributes of a tag",           "dae", 5000, MakeAttributes},
    {"channels of other samplers",    "dae", 2000, MakeChannels},
    {"names of unused materials",     "dae", 200,  MakeUnusedMaterials},
    {"pictures of one name",          "nyx", 200,  MakePictures},
};
// clang-format on

} // namespace

// The array lives as long as the program, so the span and the references into it stay valid.
std::span<const KCostlyFile> GetCostlyFiles() { return kCostlyFiles; }
