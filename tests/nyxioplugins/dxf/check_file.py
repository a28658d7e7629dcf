"""Prints the faces that an independent reader finds in a DXF file: layer, colour and corners."""
import re
import sys

import ezdxf

drawing = ezdxf.readfile(sys.argv[1])
assert not drawing.audit().has_errors
for layer in drawing.layers:
    # As strict as CAD programs are with files that tell no version.
    assert re.fullmatch(r"[A-Za-z0-9$_-]{1,31}", layer.dxf.name), layer.dxf.name
    assert 1 <= abs(layer.dxf.color) <= 255, layer.dxf.name
for mesh in drawing.modelspace():
    for *corners, face in mesh.faces():
        points = ["%g,%g,%g" % corner.dxf.location.xyz for corner in corners]
        print(drawing.layers.get(mesh.dxf.layer).dxf.name, face.dxf.color, *points)
