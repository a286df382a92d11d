"""Which parts a model has, where they stand, and their STEP file."""

import re
from dataclasses import dataclass

import build123d
from OCP.BRep import BRep_Tool
from OCP.BRepAdaptor import BRepAdaptor_Curve, BRepAdaptor_Surface
from OCP.GeomAbs import GeomAbs_CurveType, GeomAbs_Shape, GeomAbs_SurfaceType
from OCP.ShapeCustom import ShapeCustom, ShapeCustom_RestrictionParameters
from OCP.TopoDS import TopoDS_Shape

from qiv_protocol import ReportedError

_BUILDERS = ("part", "sketch", "line")  # what the builders of solids, faces and curves call their result
_KINDS = (build123d.Part, build123d.Sketch, build123d.Curve, build123d.Compound)
_HELPERS = (build123d.Axis, build123d.Plane, build123d.Location, build123d.Vector, build123d.Joint)
_FOREIGN_LETTERS = re.compile(r"[^ -&(-\[\]-~]+")  # and apostrophes, which OpenCascade can't always read
_NAMED_ENTITY = re.compile(rb"^#\d+ = (?:PRODUCT|NEXT_ASSEMBLY_USAGE_OCCURRENCE)\((?:'[^']*'|[^';])*;", re.MULTILINE)

_SWEPT = (GeomAbs_SurfaceType.GeomAbs_SurfaceOfExtrusion, GeomAbs_SurfaceType.GeomAbs_SurfaceOfRevolution)

# Of the curves that stand in for others in STEP files.
_PRECISION = 1e-4  # in millimetres
_MAX_DEGREE = 9
_MAX_SEGMENTS = 10_000


@dataclass
class Part:
    name: str
    shape: object
    color: str | None = None
    opacity: float | None = None


def version():
    return getattr(build123d, "__version__", None)


def assemble(made):
    """Takes a shape, a builder, or several of them in a list or by their names.

    Answers an assembly of copies, since the model's own shapes may stand in several ones.
    """
    if isinstance(made, dict) and "shapes" in made:  # beside which it tells how they move
        made = made["shapes"]
    copies = list(_copies_in(made))
    return copies[0] if len(copies) == 1 else build123d.Compound(children=copies)


def copies_to_show(made, name=None, color=None, opacity=None):
    """Copies what a viewer shows as it is now, and passes over all else."""
    color = _color_of(color)
    for copy in _copies_in(made, name, is_strict=False):
        if color is not None:
            copy.color = color
        if opacity is not None:
            copy.opacity = float(opacity)
        yield copy


def is_shape(value):
    """Tells what a model may consist of from all else that a script has at hand."""
    if isinstance(value, (list, tuple)):
        return len(value) > 0 and all(is_shape(each) for each in value)
    if isinstance(value, build123d.Builder):
        value = _result_of(value)
    return isinstance(value, TopoDS_Shape) or (isinstance(value, build123d.Shape) and bool(value))


def has_solid(shape):
    if isinstance(shape, (list, tuple)):
        return any(has_solid(each) for each in shape)
    shape = _result_of(shape)
    return len((build123d.Shape.cast(shape) if isinstance(shape, TopoDS_Shape) else shape).solids()) > 0


def is_picked(shape):
    """Whether a shape was only chosen from another one, as the edges for a fillet are."""
    if isinstance(shape, (list, tuple)):
        return any(is_picked(each) for each in shape)
    return getattr(shape, "topo_parent", None) is not None


def parts_of(assembly):
    """Lists the shapes that have no others within them, each in its own place."""
    return [_part_of(leaf) for leaf in assembly.leaves if leaf]


def write_step(assembly, path):
    """Answers the names of the parts that the file lacks: it can't hold what has no surfaces, but only triangles."""
    parts = parts_of(assembly)
    if not parts:
        raise _no_shape("The model has no shape that could be exported.")
    meshes = [part.name for part in parts if _is_mesh(part.shape)]
    if len(meshes) == len(parts):
        raise _no_shape("The model consists of triangles, which a STEP file can't hold. Export another format.")
    written = _copy_of(assembly, change=_without_offset_curves)
    for node in (written, *written.descendants):
        node.label = _FOREIGN_LETTERS.sub(_encode_letters, node.label)
    build123d.export_step(written, path)
    _join_names(path)
    return meshes


def _encode_letters(found):
    """In STEP files, all that isn't plain ASCII has a code of its own. The library would write it as other letters."""
    return "".join(
        f"\\X4\\{ord(letter):08X}\\X0\\" if ord(letter) > 0xFFFF else f"\\X2\\{ord(letter):04X}\\X0\\"
        for letter in found[0]
    )


def _join_names(path):
    """OpenCascade breaks long names into lines, and not all readers find a letter's code that goes on in the next one."""
    with open(path, "rb") as file:
        text = file.read()
    with open(path, "wb") as file:
        file.write(_NAMED_ENTITY.sub(lambda entity: entity[0].replace(b"\n", b""), text))


def _without_offset_curves(wrapped):
    """OpenCascade leaves out faces with such curves when it writes STEP files, and says nothing."""
    shape = build123d.Shape.cast(wrapped)
    if not any(_is_offset(BRepAdaptor_Curve(edge.wrapped)) for edge in shape.edges()) and not any(
        _is_swept_along_offset(BRepAdaptor_Surface(face.wrapped)) for face in shape.faces()
    ):
        return wrapped
    smooth = GeomAbs_Shape.GeomAbs_C1
    kept = ShapeCustom_RestrictionParameters()  # planes, cylinders and the like
    return ShapeCustom.BSplineRestriction_s(
        wrapped, _PRECISION, _PRECISION, _MAX_DEGREE, _MAX_SEGMENTS, smooth, smooth, True, False, kept
    )


def _is_swept_along_offset(surface):
    return surface.GetType() in _SWEPT and _is_offset(surface.BasisCurve())


def _is_offset(curve):
    return curve.GetType() == GeomAbs_CurveType.GeomAbs_OffsetCurve


def _is_mesh(shape):
    return any(BRep_Tool.Surface_s(face.wrapped) is None for face in shape.faces())


def _copies_in(made, name=None, is_strict=True):
    if not isinstance(made, build123d.Shape):
        made = _result_of(made)
    if isinstance(made, TopoDS_Shape):
        made = build123d.Shape.cast(made)
    if isinstance(made, build123d.Shape):
        if made:  # what was cut away entirely is empty
            yield _copy_of(made, name)
    elif isinstance(made, dict):
        for key, value in made.items():
            yield from _copies_in(value, str(key), is_strict)
    elif isinstance(made, (list, tuple)):
        for value in made:
            yield from _copies_in(value, name, is_strict)
    elif is_strict and made is not None and not isinstance(made, _HELPERS):
        raise _no_shape(f"The model returned a {type(made).__name__}, which is no shape.")


def _result_of(made):
    member = next((member for member in _BUILDERS if hasattr(made, member)), None)
    return getattr(made, member) if member else made


def _copy_of(shape, name=None, change=lambda wrapped: wrapped):
    """Shares the geometry, but neither the place nor the assembly that the shape belongs to."""
    children = [_copy_of(child, change=change) for child in shape.children if child]
    if children:
        copy = build123d.Compound(children=children)
        copy.location = shape.location
    else:
        wrapped = change(shape.wrapped.Located(shape.wrapped.Location()))
        kind = next((kind for kind in _KINDS if isinstance(shape, kind)), None)
        copy = kind(wrapped) if kind else build123d.Shape.cast(wrapped)
    copy.label = name or shape.label or ""
    copy.color = shape.color
    copy.opacity = getattr(shape, "opacity", None)
    return copy


def _color_of(value):
    """Some give the channels from 0 to 255."""
    if isinstance(value, (list, tuple)) and any(channel > 1 for channel in value):
        value = tuple(channel / 255 for channel in value)
    try:
        return None if value is None else build123d.Color(value)
    except (TypeError, ValueError):
        return None  # a viewer shows the shape nonetheless


def _part_of(leaf):
    """A shape without a name, a colour or an opacity has those of the assembly around it."""
    around = leaf.path[::-1]
    name = next((node.label for node in around if node.label), "Shape")
    part = Part(name, build123d.Shape.cast(leaf.wrapped.Located(leaf.global_location.wrapped)))
    if leaf.color is not None:
        red, green, blue, part.opacity = tuple(leaf.color)
        part.color = "#" + "".join(f"{round(255 * channel):02x}" for channel in (red, green, blue))
    opacity = next((node.opacity for node in around if getattr(node, "opacity", None) is not None), None)
    if opacity is not None:
        part.opacity = opacity
    return part


def _no_shape(message):
    return ReportedError([{"message": message, "code": "NO_SHAPE", "type": "validation", "severity": "error"}])
