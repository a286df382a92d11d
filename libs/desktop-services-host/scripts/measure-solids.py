# Run by "hold-measures-against-opencascade.ts": reads pairs of solids and writes what OpenCascade measures of them.
# It is most reliable with solids of some millimetres at the origin, so they are built there, and the numbers brought back.
import json, sys
from math import radians

from OCP.Bnd import Bnd_Box
from OCP.BRepAlgoAPI import BRepAlgoAPI_Common, BRepAlgoAPI_Cut
from OCP.BRepBndLib import BRepBndLib
from OCP.BRepBuilderAPI import BRepBuilderAPI_MakeVertex, BRepBuilderAPI_Transform
from OCP.BRepClass3d import BRepClass3d_SolidClassifier
from OCP.BRepExtrema import BRepExtrema_DistShapeShape
from OCP.BRepGProp import BRepGProp
from OCP.BRepPrimAPI import BRepPrimAPI_MakeBox, BRepPrimAPI_MakeCylinder, BRepPrimAPI_MakeSphere
from OCP.gp import gp_Ax1, gp_Ax2, gp_Dir, gp_Pnt, gp_Trsf, gp_Vec
from OCP.GProp import GProp_GProps
from OCP.TopAbs import TopAbs_IN, TopAbs_SHELL, TopAbs_SOLID
from OCP.TopExp import TopExp_Explorer

origin = gp_Pnt(0, 0, 0)
SIZE = 100  # mm


def primitive(kind, *sides):
    if kind == "box":
        return BRepPrimAPI_MakeBox(gp_Pnt(*(-side / 2 for side in sides)), *sides).Shape()
    if kind == "ball":
        return BRepPrimAPI_MakeSphere(sides[0]).Shape()
    radius, height = sides
    foot = gp_Ax2(gp_Pnt(0, 0, -height / 2), gp_Dir(0, 0, 1))
    return BRepPrimAPI_MakeCylinder(foot, radius, height).Shape()


def changed(shape, name, *values):
    change = gp_Trsf()
    getattr(change, name)(*values)
    return BRepBuilderAPI_Transform(shape, change, True).Shape()


def solid_of(solid, to_judge, scale):
    """As it is described, but larger or smaller and about the pair's own origin."""
    (body, *sides), (bore, *bore_sides) = solid["body"], solid["bore"]
    shape = primitive(body, *(side * scale for side in sides))
    bore = primitive(bore, *(side * scale for side in bore_sides))
    bore = changed(bore, "SetTranslation", gp_Vec(solid["boreAt"] * scale, 0, 0))
    shape = BRepAlgoAPI_Cut(shape, bore).Shape()
    if solid["isMirrored"]:
        shape = changed(shape, "SetMirror", gp_Ax2(origin, gp_Dir(1, 0, 0)))
    shape = changed(shape, "SetScaleFactor", solid["factor"])
    for axis, angle in zip([(1, 0, 0), (0, 0, 1)], solid["turns"]):
        shape = changed(shape, "SetRotation", gp_Ax1(origin, gp_Dir(*axis)), radians(angle))
    return changed(shape, "SetTranslation", gp_Vec(*to_judge(solid["at"])))


def volume_of(shape):
    sums = GProp_GProps()
    BRepGProp.VolumeProperties_s(shape, sums)
    return sums


def measure(shape, to_model, scale):
    volume, area, box = volume_of(shape), GProp_GProps(), Bnd_Box()
    BRepGProp.SurfaceProperties_s(shape, area)
    BRepBndLib.AddOptimal_s(shape, box, False, False)
    return {
        "volume": volume.Mass() / scale**3,
        "area": area.Mass() / scale**2,
        "centre": to_model(volume.CentreOfMass()),
        "min": to_model(box.CornerMin()),
        "max": to_model(box.CornerMax()),
    }


def distance_between(one, other):
    extrema = BRepExtrema_DistShapeShape(one, other)
    return 0 if extrema.InnerSolution() else extrema.Value()


def only_solid(shape):
    """It looks only into bare solids for what lies within them."""
    return TopExp_Explorer(shape, TopAbs_SOLID).Current()


def judge(pair):
    scale, middle = SIZE / pair["size"], pair["origin"]
    to_judge = lambda at: [(value - start) * scale for value, start in zip(at, middle)]
    to_model = lambda at: [value / scale + start for value, start in zip((at.X(), at.Y(), at.Z()), middle)]
    one, other = (only_solid(solid_of(solid, to_judge, scale)) for solid in pair["solids"])
    shell = TopExp_Explorer(one, TopAbs_SHELL).Current()
    points = []
    for point in pair["points"]:
        place = gp_Pnt(*to_judge(point))
        points.append({
            "at": point,
            "isWithin": BRepClass3d_SolidClassifier(one, place, 1e-7).State() == TopAbs_IN,
            "depth": distance_between(BRepBuilderAPI_MakeVertex(place).Vertex(), shell) / scale,
        })
    return {
        **measure(one, to_model, scale),
        "distance": distance_between(one, other) / scale,
        "shared": volume_of(BRepAlgoAPI_Common(one, other).Shape()).Mass() / scale**3,
        "points": points,
    }


if __name__ == "__main__":
    json.dump([judge(pair) for pair in json.load(sys.stdin)], sys.stdout)
