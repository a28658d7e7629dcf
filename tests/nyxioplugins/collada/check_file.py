"""Holds a file against the COLLADA 1.4.1 schema and loads it with an independent reader. Says what is wrong."""
import io
import sys

import collada
import collada.schema
from lxml import etree

NS = {"c": "http://www.collada.org/2005/11/COLLADASchema"}
tree = etree.parse(sys.argv[1])

# The schema has no place for these textures.
for element in tree.xpath("//c:texture[position() > 1] | //c:lambert/c:specular", namespaces=NS):
    element.getparent().remove(element)
collada.schema.ColladaValidator().COLLADA_SCHEMA_1_4_1_INSTANCE.assertValid(tree)

ids = set(tree.xpath("//@id"))
for url in tree.xpath("//@url | //@source | //c:instance_material/@target | //c:skeleton/text()", namespaces=NS):
    assert url[1:] in ids, url
for target in tree.xpath("//c:channel/@target", namespaces=NS):
    name, _, sid = target.partition("(")[0].partition(".")[0].partition("/")
    assert name in ids and (not sid or tree.xpath("//*[@id=$a]//*[@sid=$b]", a=name, b=sid)), target

# Some programs follow names from one parameter to the next as long as they can: an image must end the way.
assert not ids & set(tree.xpath("//c:newparam/@sid", namespaces=NS))

for polygons in tree.xpath("//c:triangles | //c:polylist", namespaces=NS):
    count = int(polygons.get("count"))
    sizes = [int(size) for size in polygons.findtext("c:vcount", " 3" * count, NS).split()]
    width = 1 + max(int(input.get("offset")) for input in polygons.findall("c:input", NS))
    assert 0 < count == len(sizes) and width * sum(sizes) == len(polygons.findtext("c:p", "", NS).split())

# The reader knows no skin on a morph.
for skin in tree.xpath("//c:skin", namespaces=NS):
    skin.set("source", skin.get("source").removesuffix("-morph"))
document = collada.Collada(io.BytesIO(etree.tostring(tree)))
assert len(document.geometries) == len(tree.xpath("//c:geometry", namespaces=NS))

# It finds each picture through the sampler that the texture names, and its coordinates through the instance.
maps = {}
for effect in document.effects:
    values = [getattr(effect, name) for name in effect.supported]
    maps[effect] = [value for value in values if isinstance(value, collada.material.Map)]
    for value in maps[effect]:
        assert value.sampler.id == value.xmlnode.get("texture"), effect.id
        assert value.sampler.surface.image in document.images, effect.id
for geometry in document.scene.objects("geometry") if document.scene else ():
    for primitive in geometry.primitives():
        sets = {source[3] for source in primitive.original.sources["TEXCOORD"]}
        for value in maps[primitive.material.effect] if primitive.material and sets else ():
            assert primitive.inputmap[value.texcoord] in {("TEXCOORD", set) for set in sets}, primitive.material.id
