# Run by "compare-with-other-programs.ts": measures each file that a line of the input names, and answers with a line.
# trimesh reads meshes, lib3mf packages, and OpenCascade exact shapes.
import json, os, struct, sys, time

import numpy as np

real_output = os.fdopen(os.dup(1), "w")
os.dup2(2, 1)  # OpenCascade talks there


def srgb(linear):
    value = 12.92 * linear if linear <= 0.0031308 else 1.055 * linear ** (1 / 2.4) - 0.055
    return round(255 * min(1, max(0, value)))


def hex_of(channels):
    return "#" + "".join(f"{channel:02X}" for channel in channels)


def measure_triangles(triangles):
    """The volume as seen from the middle: that of an open mesh depends on the place."""
    if len(triangles) == 0:
        return {"size": [0, 0, 0], "volume": 0}
    low, high = triangles.min(axis=(0, 1)), triangles.max(axis=(0, 1))
    a, b, c = np.moveaxis(triangles - (low + high) / 2, 1, 0)
    return {"size": list(high - low), "volume": float((a * np.cross(b, c)).sum() / 6)}


def measure_mesh(path):
    import trimesh

    mesh = trimesh.load(path, force="mesh", process=False)
    is_gltf = path.lower().endswith((".glb", ".gltf"))
    triangles = np.asarray(mesh.triangles, dtype=float) * (1000 if is_gltf else 1)
    return {**measure_triangles(triangles), **(looks_of_gltf(path) if is_gltf else {})}


def looks_of_gltf(path):
    with open(path, "rb") as file:
        content = file.read()
    if content[:4] == b"glTF":
        content = content[20 : 20 + struct.unpack_from("<I", content, 12)[0]]
    model = json.loads(content)
    meshes = model.get("meshes", [])
    placed = [node for node in model.get("nodes", []) if "mesh" in node]
    used = {p["material"] for mesh in meshes for p in mesh["primitives"] if "material" in p}
    factors = [
        material.get("pbrMetallicRoughness", {}).get("baseColorFactor", [1, 1, 1, 1])
        for material in (model["materials"][index] for index in used)
        if "baseColorTexture" not in material.get("pbrMetallicRoughness", {})
    ]
    return {
        "names": [node.get("name") or meshes[node["mesh"]].get("name", "") for node in placed],
        "colors": [hex_of(srgb(channel) for channel in factor[:3]) for factor in factors],
    }


def measure_package(path):
    import lib3mf

    model = lib3mf.get_wrapper().CreateModel()
    model.QueryReader("3mf").ReadFromFile(path)
    units = {0: 0.001, 1: 1, 2: 10, 3: 25.4, 4: 304.8, 5: 1000}
    factor = units[int(getattr(model.GetUnit(), "value", model.GetUnit()))]
    names, colors, parts = [], set(), []

    def matrix_of(transform):
        rows = np.array([list(column) for column in transform.Fields], dtype=float)
        return rows if rows.shape == (4, 3) else rows.T

    def place(item, places):
        if item.IsComponentsObject():
            item = model.GetComponentsObjectByID(item.GetResourceID())
            for index in range(item.GetComponentCount()):
                component = item.GetComponent(index)
                child = component.GetObjectResource()
                if int(getattr(child.GetType(), "value", child.GetType())) == 0:
                    continue  # it only says something of the others
                own = [matrix_of(component.GetTransform())] if component.HasTransform() else []
                place(child, own + places)
            return
        mesh = model.GetMeshObjectByID(item.GetResourceID())
        points = np.array([list(v.Coordinates) for v in mesh.GetVertices()], dtype=float)
        corners = np.array([list(t.Indices) for t in mesh.GetTriangleIndices()], dtype=int)
        for matrix in places:
            points = points @ matrix[:3] + matrix[3]
            if np.linalg.det(matrix[:3]) < 0:  # a mirrored part is no hole
                corners = corners[:, ::-1]
        names.append(mesh.GetName())
        if len(corners):
            parts.append(points[corners] * factor)
        collect_colors(mesh)

    def collect_colors(mesh):
        for properties in mesh.GetAllTriangleProperties():
            resource = properties.ResourceID
            if resource == 0:
                continue
            kind = int(getattr(model.GetPropertyTypeByID(resource), "value", 0))
            if kind not in (1, 3):
                continue
            is_base = kind == 1
            group = (
                model.GetBaseMaterialGroupByID(resource)
                if is_base
                else model.GetColorGroupByID(resource)
            )
            for index in set(properties.PropertyIDs):
                color = group.GetDisplayColor(index) if is_base else group.GetColor(index)
                colors.add(hex_of([color.Red, color.Green, color.Blue]))

    items = model.GetBuildItems()
    while items.MoveNext():
        item = items.GetCurrent()
        place(
            item.GetObjectResource(),
            [matrix_of(item.GetObjectTransform())] if item.HasObjectTransform() else [],
        )
    triangles = np.concatenate(parts) if parts else np.zeros((0, 3, 3))
    return {**measure_triangles(triangles), "names": names, "colors": sorted(colors)}


def measure_exact(path):
    from OCP.Bnd import Bnd_Box
    from OCP.BRep import BRep_Builder
    from OCP.BRepBndLib import BRepBndLib
    from OCP.BRepGProp import BRepGProp
    from OCP.BRepTools import BRepTools
    from OCP.GProp import GProp_GProps
    from OCP.TopoDS import TopoDS_Compound, TopoDS_Shape

    builder = BRep_Builder()
    looks = {}
    if path.lower().endswith((".brep", ".brp")):
        shape = TopoDS_Shape()
        BRepTools.Read_s(shape, path, builder)
    else:
        shapes, looks = read_document(path)
        shape = TopoDS_Compound()
        builder.MakeCompound(shape)
        for one in shapes:
            builder.Add(shape, one)
    box = Bnd_Box()
    BRepBndLib.AddOptimal_s(shape, box, False, False)
    sums = GProp_GProps()
    BRepGProp.VolumeProperties_s(shape, sums)
    low, high = (None, None) if box.IsVoid() else (box.CornerMin(), box.CornerMax())
    size = [high.X() - low.X(), high.Y() - low.Y(), high.Z() - low.Z()] if low else [0, 0, 0]
    return {"size": size, "volume": sums.Mass(), **looks}


def read_document(path):
    from OCP.collections import Sequence_TDF_Label
    from OCP.IGESCAFControl import IGESCAFControl_Reader
    from OCP.Quantity import Quantity_Color
    from OCP.STEPCAFControl import STEPCAFControl_Reader
    from OCP.TCollection import TCollection_ExtendedString
    from OCP.TDataStd import TDataStd_Name
    from OCP.TDF import TDF_Label
    from OCP.TDocStd import TDocStd_Document
    from OCP.XCAFDoc import XCAFDoc_ColorType, XCAFDoc_DocumentTool, XCAFDoc_ShapeTool

    document = TDocStd_Document(TCollection_ExtendedString("XmlXCAF"))
    is_step = path.lower().endswith((".step", ".stp"))
    reader = STEPCAFControl_Reader() if is_step else IGESCAFControl_Reader()
    reader.SetColorMode(True)
    reader.SetNameMode(True)
    reader.ReadFile(path)
    if not reader.Transfer(document):
        raise ValueError("OpenCascade can't read it")
    shapes = XCAFDoc_DocumentTool.ShapeTool_s(document.Main())
    palette = XCAFDoc_DocumentTool.ColorTool_s(document.Main())
    names, colors = [], set()

    def color_at(label):
        color = Quantity_Color()
        for kind in (XCAFDoc_ColorType.XCAFDoc_ColorSurf, XCAFDoc_ColorType.XCAFDoc_ColorGen):
            if palette.GetColor_s(label, kind, color):
                channels = (color.Red(), color.Green(), color.Blue())  # in linear light
                return hex_of(srgb(channel) for channel in channels)
        return None

    def visit(label, above):
        color = color_at(label) or above
        target = TDF_Label()
        if XCAFDoc_ShapeTool.GetReferredShape_s(label, target):
            return visit(target, color)
        parts = Sequence_TDF_Label()
        if XCAFDoc_ShapeTool.GetComponents_s(label, parts):
            for index in range(parts.Length()):
                visit(parts.Value(index + 1), color)
            return
        name = TDataStd_Name()
        if label.FindAttribute(TDataStd_Name.GetID_s(), name):
            text = name.Get().ToExtString()
            if text not in ("COMPOUND", "SOLID", "SHELL", "FACE"):  # OpenCascade's own words
                names.append(text)
        faces = Sequence_TDF_Label()
        XCAFDoc_ShapeTool.GetSubShapes_s(label, faces)
        found = {color_at(faces.Value(index + 1)) for index in range(faces.Length())} - {None}
        colors.update(found or ({color} if color else set()))

    free = Sequence_TDF_Label()
    shapes.GetFreeShapes(free)
    labels = [free.Value(index + 1) for index in range(free.Length())]
    for label in labels:
        visit(label, None)
    looks = {"names": names, "colors": sorted(colors)}
    return [XCAFDoc_ShapeTool.GetShape_s(label) for label in labels], looks


readers = {".3mf": measure_package}
for extension in (".step", ".stp", ".iges", ".igs", ".brep", ".brp"):
    readers[extension] = measure_exact

for line in sys.stdin:
    path = line.rstrip("\n")
    start = time.monotonic()
    try:
        read = readers.get(os.path.splitext(path)[1].lower(), measure_mesh)
        answer = json.loads(json.dumps(read(path), default=float, allow_nan=False))
    except Exception as error:
        answer = {"refusal": f"{type(error).__name__}: {error}"}
    answer["seconds"] = time.monotonic() - start
    print(json.dumps(answer), file=real_output, flush=True)
