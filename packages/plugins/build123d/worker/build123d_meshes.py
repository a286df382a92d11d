"""What is drawn of a model: the triangles of its faces, and its edges."""

import math
from array import array
from dataclasses import dataclass, field

import build123d


@dataclass
class Faces:
    vertices: array = field(default_factory=lambda: array("f"))
    normals: array = field(default_factory=lambda: array("f"))
    triangles: array = field(default_factory=lambda: array("I"))
    sizes: list = field(default_factory=list)
    """The number of indices of each face."""


@dataclass
class Lines:
    points: array = field(default_factory=lambda: array("f"))
    sizes: list = field(default_factory=list)
    """The count of numbers of each edge."""


def diagonal_of(parts):
    """The diagonal of the box around all parts."""
    boxes = [part.shape.bounding_box() for part in parts]
    if not boxes:
        return 0
    lengths = [
        max(getattr(box.max, axis) for box in boxes) - min(getattr(box.min, axis) for box in boxes)
        for axis in ("X", "Y", "Z")
    ]
    return math.hypot(*lengths)


def mesh_faces(part, linear_tolerance, angular_tolerance):
    """Meshes the faces. Each has vertices of its own, so that its rim stays sharp."""
    faces = Faces()
    part.shape.mesh(linear_tolerance, angular_tolerance)  # once, so that neighbours share the points of their edge
    for face in part.shape.faces():
        points, triangles = face.tessellate(linear_tolerance, angular_tolerance)
        first = len(faces.vertices) // 3
        corners = [(point.X, point.Y, point.Z) for point in points]
        for corner in corners:
            faces.vertices.extend(corner)
        for normal in _normals_of(corners, triangles):
            faces.normals.extend(normal)
        for triangle in triangles:
            faces.triangles.extend([first + index for index in triangle])
        faces.sizes.append(3 * len(triangles))
    return faces


def _normals_of(corners, triangles):
    """Large triangles count for more, as they lie closer to the surface's own direction."""
    sums = [[0.0, 0.0, 0.0] for _ in corners]
    for first, second, third in triangles:
        (ax, ay, az), (bx, by, bz), (cx, cy, cz) = corners[first], corners[second], corners[third]
        ux, uy, uz, vx, vy, vz = bx - ax, by - ay, bz - az, cx - ax, cy - ay, cz - az
        normal = (uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx)
        for corner in (first, second, third):
            for axis in range(3):
                sums[corner][axis] += normal[axis]
    for x, y, z in sums:
        length = math.sqrt(x * x + y * y + z * z)
        yield (x / length, y / length, z / length) if length else (0.0, 0.0, 1.0)


def draw_edges(part, tolerance):
    lines = Lines()
    for edge in part.shape.edges():
        points = _points_along(edge, tolerance)
        for start, end in zip(points, points[1:]):
            lines.points.extend((start.X, start.Y, start.Z, end.X, end.Y, end.Z))
        lines.sizes.append(6 * (len(points) - 1))
    return lines


def _points_along(edge, tolerance):
    """Doubles the segments until the curve leaves none of them by more than the tolerance."""
    if edge.geom_type == build123d.GeomType.LINE:
        return edge.positions([0, 1])
    segments = 8
    while True:
        fine = edge.positions([at / (2 * segments) for at in range(2 * segments + 1)])
        furthest = max(
            _distance(middle, ((start.X + end.X) / 2, (start.Y + end.Y) / 2, (start.Z + end.Z) / 2))
            for start, middle, end in zip(fine[0::2], fine[1::2], fine[2::2])
        )
        if furthest <= tolerance or segments >= 256:
            return fine[::2]
        segments *= 2


def _distance(point, place):
    return math.dist((point.X, point.Y, point.Z), place)
