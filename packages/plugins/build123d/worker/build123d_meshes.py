"""What is drawn of a model: the triangles of its faces, and its edges.

Points are read from OpenCascade itself, since build123d makes an object of each.
"""

import math
from dataclasses import dataclass

import numpy
from OCP.Bnd import Bnd_Box
from OCP.BRep import BRep_Tool
from OCP.BRepAdaptor import BRepAdaptor_Curve, BRepAdaptor_Surface
from OCP.BRepBndLib import BRepBndLib
from OCP.BRepLib import BRepLib_ToolTriangulatedShape
from OCP.BRepMesh import BRepMesh_IncrementalMesh
from OCP.BRepTools import BRepTools
from OCP.GCPnts import GCPnts_TangentialDeflection
from OCP.GeomAbs import GeomAbs_CurveType, GeomAbs_SurfaceType
from OCP.IMeshTools import IMeshTools_MeshAlgoType, IMeshTools_Parameters
from OCP.TopAbs import TopAbs_Orientation, TopAbs_ShapeEnum
from OCP.TopExp import TopExp_Explorer
from OCP.TopLoc import TopLoc_Location
from OCP.TopoDS import TopoDS

_TRIES = 4
_NOTICEABLE_MILLIMETRES = 1e-3  # sizes are shown to a hundredth
_SHEET_MILLIMETRES = 80  # of which the finest preset takes 0.01 mm
_ROUND_CURVES = (GeomAbs_CurveType.GeomAbs_Circle, GeomAbs_CurveType.GeomAbs_Ellipse)
_BULGING_SURFACES = (GeomAbs_SurfaceType.GeomAbs_Sphere, GeomAbs_SurfaceType.GeomAbs_SurfaceOfRevolution)


@dataclass
class Faces:
    vertices: numpy.ndarray
    normals: numpy.ndarray
    triangles: numpy.ndarray
    sizes: list
    """The number of indices of each face."""


@dataclass
class Lines:
    points: numpy.ndarray
    sizes: list
    """The count of numbers of each edge."""


NO_FACES = Faces(numpy.empty(0, "f4"), numpy.empty(0, "f4"), numpy.empty(0, "u4"), [])
NO_LINES = Lines(numpy.empty(0, "f4"), [])


@dataclass
class _FaceMesh:
    points: numpy.ndarray
    normals: numpy.ndarray
    triangles: numpy.ndarray


def size_of(parts):
    """The length that decides how fine the meshes are.

    It is the diagonal of the box around all parts. That of curved ones may be somewhat too large, but takes no time.
    Sheets are cut by their outlines, so they get no coarser when others lie beside them. Without the hundredth, the
    drawing of a whole site would have 24 MB in place of 4.
    """
    shapes = [part.shape for part in parts if part.shape]
    box = Bnd_Box()
    for shape in shapes:
        BRepBndLib.Add_s(shape.wrapped, box, False)
    diagonal = 0 if box.IsVoid() else math.sqrt(box.SquareExtent())
    return min(diagonal, max(_SHEET_MILLIMETRES, diagonal / 100)) if all(map(_is_flat, shapes)) else diagonal


def exact_bounds(part, vertices):
    """The least and the greatest corner of a part whose mesh ends short of it, as that of a round one does.

    Exact boxes take long. But parts reach furthest along circles that are edges of theirs, or are balls and turned
    profiles, so only those are measured. Free forms keep the box of their mesh.
    """
    if not part.shape or len(vertices) == 0:
        return None
    points = vertices.reshape(-1, 3).astype("f8")
    bounds = numpy.array([points.min(axis=0), points.max(axis=0)])
    if not _reaches_beyond(bounds, _box_of(part.shape.wrapped)):
        return None
    is_larger = False
    for each in _round_parts(part.shape):
        if _reaches_beyond(bounds, _box_of(each)):
            exact = _box_of(each, is_exact=True)
            is_larger = _reaches_beyond(bounds, exact) or is_larger
            bounds = numpy.array([numpy.minimum(bounds[0], exact[0]), numpy.maximum(bounds[1], exact[1])])
    return bounds.tolist() if is_larger else None


def _round_parts(shape):
    for edge in shape.edges():
        if not BRep_Tool.Degenerated_s(edge.wrapped) and BRepAdaptor_Curve(edge.wrapped).GetType() in _ROUND_CURVES:
            yield edge.wrapped
    for face in shape.faces():
        if BRepAdaptor_Surface(face.wrapped, False).GetType() in _BULGING_SURFACES:
            yield face.wrapped


def _box_of(shape, is_exact=False):
    """A rough box holds the shape, takes hardly any time, and is often too large."""
    box = Bnd_Box()
    if is_exact:
        BRepBndLib.AddOptimal_s(shape, box, False, False)
    else:
        BRepBndLib.Add_s(shape, box, False)
    if box.IsVoid():
        return numpy.array([[math.inf] * 3, [-math.inf] * 3])
    return numpy.array([box.CornerMin().Coord(), box.CornerMax().Coord()])


def _reaches_beyond(bounds, other):
    return bool(
        (other[0] < bounds[0] - _NOTICEABLE_MILLIMETRES).any() or (other[1] > bounds[1] + _NOTICEABLE_MILLIMETRES).any()
    )


def circles_of(part):
    """The round outlines of a sheet, which files for routers and lasers keep round: the centre of each, and a point on it."""
    if not part.shape or _has_solids(part.shape):
        return []
    edges = (edge.wrapped for edge in part.shape.edges() if not BRep_Tool.Degenerated_s(edge.wrapped))
    return [
        [*curve.Circle().Location().Coord(), *curve.Value(curve.FirstParameter()).Coord()]
        for curve in map(BRepAdaptor_Curve, edges)
        if curve.GetType() == GeomAbs_CurveType.GeomAbs_Circle and curve.IsClosed()
    ]


def _is_flat(shape):
    """Whether it is sheets or lines. Their box doesn't tell: around splines it is too thick."""
    return not _has_solids(shape) and all(
        BRepAdaptor_Surface(face.wrapped, False).GetType() == GeomAbs_SurfaceType.GeomAbs_Plane for face in shape.faces()
    )


def _has_solids(shape):
    return TopExp_Explorer(shape.wrapped, TopAbs_ShapeEnum.TopAbs_SOLID).More()


def mesh_faces(part, linear_tolerance, angular_tolerance):
    """Meshes the faces. Each has vertices of its own, so that its rim stays sharp."""
    faces = [face.wrapped for face in part.shape.faces()] if part.shape else []
    meshes = _mesh(part.shape, faces, linear_tolerance, angular_tolerance)
    if not meshes:
        return NO_FACES
    firsts = numpy.cumsum([0, *(len(mesh.points) for mesh in meshes)])
    points = numpy.concatenate([mesh.points for mesh in meshes])
    triangles = numpy.concatenate([mesh.triangles + first for mesh, first in zip(meshes, firsts)])
    return Faces(
        points.astype("f4").ravel(),
        numpy.concatenate([mesh.normals for mesh in meshes]).astype("f4").ravel(),
        triangles.astype("u4").ravel(),
        [mesh.triangles.size for mesh in meshes],
    )


def _mesh(shape, faces, linear_tolerance, angular_tolerance):
    """At some tolerances OpenCascade fills holes of a plane, and at half of them it doesn't."""
    meshes = []
    for attempt in range(_TRIES):
        _triangulate(shape, faces, linear_tolerance / 2**attempt, angular_tolerance)
        meshes = [_read_mesh(face) for face in faces]
        if all(_keeps_holes(face, mesh) for face, mesh in zip(faces, meshes)):
            break
    return meshes


def _triangulate(shape, faces, linear_tolerance, angular_tolerance):
    """The library's own `mesh` takes the tolerance as a share of each edge's length, and keeps any finer mesh.

    OpenCascade's usual way takes ever longer for a plane with many holes: a minute for 2,500, and its other one 2 s.
    """
    wanted = (linear_tolerance, angular_tolerance)
    if any(_tolerances_of(face) != wanted for face in faces):
        BRepTools.Clean_s(shape.wrapped)
        parameters = IMeshTools_Parameters()
        parameters.Deflection, parameters.Angle = wanted
        parameters.InParallel = True
        if _is_flat(shape):
            parameters.MeshAlgo = IMeshTools_MeshAlgoType.IMeshTools_MeshAlgoType_Delabella
        BRepMesh_IncrementalMesh(shape.wrapped, parameters)


def _tolerances_of(face):
    mesh = BRep_Tool.Triangulation_s(face, TopLoc_Location())
    made_with = mesh and mesh.Parameters()
    return (made_with.Deflection(), made_with.Angle()) if made_with else None


def _read_mesh(face):
    location = TopLoc_Location()
    mesh = BRep_Tool.Triangulation_s(face, location)
    if mesh is None:  # OpenCascade couldn't make one
        return _FaceMesh(numpy.empty((0, 3)), numpy.empty((0, 3)), numpy.empty((0, 3), int))
    points = numpy.array([mesh.Node(index).Coord() for index in range(1, mesh.NbNodes() + 1)])
    triangles = numpy.array([mesh.Triangle(index).Get() for index in range(1, mesh.NbTriangles() + 1)]) - 1
    if not location.IsIdentity():
        rows = _rows_of(location)
        points = points @ rows[:, :3].T + rows[:, 3]
    if face.Orientation() == TopAbs_Orientation.TopAbs_REVERSED:
        triangles = triangles[:, ::-1]
    if BRep_Tool.Surface_s(face) is None:  # all triangles of an STL file are one face, whose inner edges are sharp
        corners = points[triangles]
        separate = numpy.arange(triangles.size).reshape(-1, 3)
        return _FaceMesh(corners.reshape(-1, 3), _normals_of_triangles(corners), separate)
    return _FaceMesh(points, _surface_normals(face, mesh, location), triangles)


def _normals_of_triangles(corners):
    crosses = numpy.cross(corners[:, 1] - corners[:, 0], corners[:, 2] - corners[:, 0])
    lengths = numpy.linalg.norm(crosses, axis=1, keepdims=True)
    normals = numpy.where(lengths > 0, crosses / numpy.where(lengths > 0, lengths, 1), (0, 0, 1))
    return numpy.repeat(normals, 3, axis=0)


def _surface_normals(face, mesh, location):
    """The mean of the triangles around a point is off by degrees on free forms, and a fair hull looks dented then."""
    BRepLib_ToolTriangulatedShape.ComputeNormals_s(face, mesh)
    normals = numpy.array([mesh.Normal(index).Coord() for index in range(1, mesh.NbNodes() + 1)])
    if not location.IsIdentity():
        normals = normals @ _rows_of(location)[:, :3].T / location.Transformation().ScaleFactor()
    return -normals if face.Orientation() == TopAbs_Orientation.TopAbs_REVERSED else normals


def _rows_of(location):
    placement = location.Transformation()
    return numpy.array([[placement.Value(row, column) for column in range(1, 5)] for row in range(1, 4)])


def _keeps_holes(face, mesh):
    """Whether the triangles of a plane cover what its edges enclose."""
    if len(mesh.triangles) in (0, len(mesh.points) - 2):  # as many as a polygon without holes has
        return True
    if BRepAdaptor_Surface(face, False).GetType() != GeomAbs_SurfaceType.GeomAbs_Plane:
        return True
    first, second, third = (mesh.points[mesh.triangles[:, corner]] for corner in range(3))
    covered = _sum_of_crosses(second - first, third - first)
    enclosed = _enclosed_by_edges(face, mesh.points)
    return math.dist(covered, enclosed) <= 1e-3 * math.hypot(*enclosed)


def _enclosed_by_edges(face, points):
    """Twice the area, along the normal. An edge that the face has on both sides counts for nothing."""
    location = TopLoc_Location()
    mesh = BRep_Tool.Triangulation_s(face, location)
    starts, ends = [], []
    edges = TopExp_Explorer(face, TopAbs_ShapeEnum.TopAbs_EDGE)
    while edges.More():
        edge = TopoDS.Edge(edges.Current())
        edges.Next()
        along = BRep_Tool.PolygonOnTriangulation_s(edge, mesh, location)
        if along is None or edge.Orientation() not in _SIDES:
            continue
        line = [along.Node(index) - 1 for index in range(1, along.NbNodes() + 1)][:: _SIDES[edge.Orientation()]]
        starts += line[:-1]
        ends += line[1:]
    return _sum_of_crosses(points[starts] - points[0], points[ends] - points[0])


def _sum_of_crosses(first, second):
    """The sum of their vector products, in one step for all: most planes are so small that each step counts."""
    products = first.T @ second
    return [products[axis - 2, axis - 1] - products[axis - 1, axis - 2] for axis in range(3)]


_SIDES = {TopAbs_Orientation.TopAbs_FORWARD: 1, TopAbs_Orientation.TopAbs_REVERSED: -1}


def draw_edges(part, linear_tolerance, angular_tolerance):
    """OpenCascade meshes with half the tolerances along edges, so these lie on the rims of the faces."""
    edges = part.shape.edges() if part.shape else []
    if not edges:
        return NO_LINES
    lines = []
    for edge in edges:
        curve = BRepAdaptor_Curve(edge.wrapped)
        along = GCPnts_TangentialDeflection(curve, angular_tolerance / 2, linear_tolerance / 2)
        points = numpy.array([along.Value(index).Coord() for index in range(1, along.NbPoints() + 1)], "f4")
        lines.append(numpy.hstack([points[:-1], points[1:]]).ravel())
    return Lines(numpy.concatenate(lines), [line.size for line in lines])
