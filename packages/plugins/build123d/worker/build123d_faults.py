"""Finds solids that can't be printed as they are shown."""

import numpy


def is_broken(part, faces):
    """Whether the surface of its solids isn't closed.

    Sound solids may have meshes with gaps, too. OpenCascade's own check takes a second for 1,500 faces, so it is asked
    only about those. A cut that went wrong may leave loose faces beside the solids.
    """
    return len(faces.triangles) > 0 and _has_gaps(faces) and len(part.shape.solids()) > 0 and not part.shape.is_valid


def _has_gaps(faces):
    """Whether triangles use an edge more often in one direction than in the other."""
    corners = _number_places(faces.vertices.reshape(-1, 3))[faces.triangles.reshape(-1, 3)]
    nexts = numpy.roll(corners, -1, axis=1)
    there, back = (numpy.sort(_pair(*ends), axis=None) for ends in ((corners, nexts), (nexts, corners)))
    return not numpy.array_equal(there, back)


def _number_places(points):
    """Points at the same place get the same number, since each face has points of its own."""
    x, y, z = (points + 0.0).view("u4").T  # which makes 0 of -0
    _, columns = numpy.unique(_pair(x, y), return_inverse=True)
    _, places = numpy.unique(_pair(columns, z), return_inverse=True)
    return places


def _pair(first, second):
    """One number for each two, since numbers are sorted much faster than pairs."""
    return first.astype("u8") << numpy.uint64(32) | second.astype("u8")
