"""Prints the faces that an independent reader finds in a DXF file: layer, colour and corners."""
import sys

import ezdxf

drawing = ezdxf.readfile(sys.argv[1])
assert not drawing.audit().has_errors
for mesh in drawing.modelspace():
    for *corners, face in mesh.faces():
        points = ["%g,%g,%g" % corner.dxf.location.xyz for corner in corners]
        print(drawing.layers.get(mesh.dxf.layer).dxf.name, face.dxf.color, *points)
