"""Keeps an assembly for later: its shapes in a file, and its names and colours as plain data."""

import build123d
from OCP.BinTools import BinTools, BinTools_FormatVersion
from OCP.BRep import BRep_Builder
from OCP.TopoDS import TopoDS_Compound, TopoDS_Iterator

_VERSION = BinTools_FormatVersion.BinTools_FormatVersion_CURRENT


def write_snapshot(assembly, path):
    """Answers the plain data. The file has the shapes in the same order, and what several of them share only once."""
    shapes = _empty_compound()
    described = _describe(assembly, lambda shape: BRep_Builder().Add(shapes, shape))
    with_meshes = with_normals = False  # pictures are kept by themselves
    if not BinTools.Write_s(shapes, path, with_meshes, with_normals, _VERSION):
        raise OSError("The model can't be kept.")
    return described


def read_snapshot(described, path):
    shapes = TopoDS_Compound()
    if not BinTools.Read_s(shapes, path):
        raise OSError("The kept model can't be read.")
    return _restore(described, _each_of(shapes))


def _describe(shape, add):
    if shape.children:
        add(_empty_compound().Located(shape.wrapped.Location()))  # only for its place
    else:
        add(shape.wrapped if shape else _empty_compound())
    return {
        "label": shape.label,
        "color": shape.color and tuple(shape.color),
        "opacity": getattr(shape, "opacity", None),
        "children": [_describe(child, add) for child in shape.children],
    }


def _restore(described, shapes):
    shape = build123d.Shape.cast(next(shapes))
    if described["children"]:
        location = shape.location
        shape = build123d.Compound(children=[_restore(child, shapes) for child in described["children"]])
        shape.location = location
    shape.label = described["label"]
    shape.color = described["color"] and build123d.Color(*described["color"])
    shape.opacity = described["opacity"]
    return shape


def _empty_compound():
    compound = TopoDS_Compound()
    BRep_Builder().MakeCompound(compound)
    return compound


def _each_of(compound):
    shapes = TopoDS_Iterator(compound)
    while shapes.More():
        yield shapes.Value()
        shapes.Next()
