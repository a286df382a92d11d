"""Builds models that are written with build123d."""

import argparse
import functools
import gc
import itertools
import os
import sys
import tempfile

gc.disable()  # until all is loaded, of which nothing is garbage
os.environ.setdefault("OPENBLAS_THREAD_TIMEOUT", "4")  # its threads sleep at once when they are idle, and don't spin
sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))

import build123d
import build123d_meshes as meshes
import build123d_shapes as shapes
import build123d_snapshots as snapshots
import numpy
import ocp_vscode as viewer
from build123d_faults import is_broken
from build123d_mechanisms import read_mechanism
from build123d_texts import turn_texts
from lib3mf.Lib3MF import ELib3MFException
from OCP.BRep import BRep_Tool
from OCP.BRepAlgoAPI import BRepAlgoAPI_BooleanOperation, BRepAlgoAPI_BuilderAlgo, BRepAlgoAPI_Splitter
from OCP.BRepTools import BRepTools
from OCP.IGESControl import IGESControl_Reader
from OCP.RWStl import RWStl
from OCP.STEPCAFControl import STEPCAFControl_Reader
from OCP.STEPControl import STEPControl_Reader
from OCP.StlAPI import StlAPI
from OCP.TopAbs import TopAbs_FACE
from OCP.TopoDS import TopoDS
from qiv_analysis import analyze
from qiv_arrays import write_arrays
from qiv_project import Project
from qiv_protocol import ReportedError, serve

SCHEMA_ID = "urn:zorlen:build123d:parameters"
_PLAIN = (int, float, str, type(None))
"""What a model may have computed besides its shapes, such as their volume."""


class Model:
    """The one model of its process, by whose number the kernel calls it."""

    def __init__(self, project, artifacts):
        self._project = project
        self._artifacts = artifacts
        self._assembly = None
        self._numbers = itertools.count(1)

    def evaluate(self, entryPath, parameters):
        given = {"show_object": viewer.show_object}  # as some viewers do: scripts look for it among their variables
        outcome = self._project.run(entryPath, parameters, given)
        made = _model_of(outcome)
        self._assembly = shapes.assemble(made)
        return {
            "handleId": str(os.getpid()),
            "partCount": len(self._parts),
            "partNames": [part.name for part in self._parts],
            **read_mechanism(made, outcome.variables, parameters),
            "version": shapes.version(),
        }

    @property
    def _parts(self):
        return shapes.parts_of(self._assembly)

    def measure(self, handleId):
        return {"diagonal": meshes.size_of(self._parts)}

    def mesh(self, handleId, linearTolerance, angularTolerance, includeEdges):
        """Angles are in radians, lengths in millimetres."""
        described, arrays = [], []
        for part in self._parts:
            faces = meshes.mesh_faces(part, linearTolerance, angularTolerance)
            lines = meshes.draw_edges(part, linearTolerance, angularTolerance) if includeEdges or len(faces.triangles) == 0 else meshes.NO_LINES
            described.append({
                "name": part.name,
                "color": part.color,
                "opacity": part.opacity,
                "isBroken": is_broken(part, faces),
                "bounds": meshes.exact_bounds(part, faces.vertices),
                "circles": meshes.circles_of(part),
                "faceSizes": faces.sizes,
                "edgeSizes": lines.sizes,
            })
            arrays += [faces.vertices, faces.normals, faces.triangles, lines.points]
        artifact = write_arrays(self._artifacts, self._name("mesh"), {"parts": described}, arrays)
        return {
            **artifact,
            "triangles": sum(len(triangles) for triangles in arrays[2::4]) // 3,
            "vertices": sum(len(vertices) for vertices in arrays[0::4]) // 3,
        }

    def export(self, handleId, format):
        path = os.path.join(self._artifacts, f"{self._name('model')}.{format}")
        missing = shapes.write_step(self._assembly, path)
        return {"artifactPath": path, "byteLength": os.path.getsize(path), "missingParts": missing}

    def snapshot(self, handleId):
        path = os.path.join(self._artifacts, self._name("kept"))
        described = snapshots.write_snapshot(self._assembly, path)
        return {"described": described, "artifactPath": path, "byteLength": os.path.getsize(path)}

    def restore(self, described, path):
        self._assembly = snapshots.read_snapshot(described, path)
        return {"handleId": str(os.getpid())}

    def _name(self, kind):
        return f"{kind}-{os.getpid()}-{next(self._numbers)}"


def _model_of(outcome):
    """What a script shows is its model, or else its result, or the last solid or other shape that it has named."""
    if outcome.has_main and not (viewer.shown and isinstance(outcome.returned, _PLAIN)):
        return outcome.returned
    if viewer.shown:
        return viewer.shown
    if not isinstance(outcome.named.get("result"), _PLAIN):
        return outcome.named["result"]
    named = [name for name, value in outcome.named.items() if shapes.is_shape(value) and not shapes.is_picked(value)]
    if named:  # those after the last solid are often the lines of its drawing
        name = next((name for name in reversed(named) if shapes.has_solid(outcome.named[name])), named[-1])
        value = outcome.named[name]
        return value if getattr(value, "label", None) else {name: value}
    message = (
        "What the model shows is empty."
        if viewer.is_used
        else "The model has neither a function main() that returns its shapes, nor does it show or name any."
    )
    raise ReportedError([{"message": message, "code": "NO_RESULT", "type": "validation", "severity": "error"}])


def _announce_reads():
    """OpenCascade opens files by itself. Nobody would know that a model is made of them, or that one isn't there."""
    build123d.import_stl = _taking_all_solids(build123d.import_stl)
    for name in ("import_brep", "import_step", "import_stl"):
        announcing = _announcing(getattr(build123d, name), fails=True)
        setattr(build123d, name, announcing)
        setattr(build123d.importers, name, announcing)
    build123d.Mesher.read = _announcing(_taking_texts(build123d.Mesher.read), fails=True)
    build123d.FontManager.check_font = _announcing(build123d.FontManager.check_font)
    for reader in (IGESControl_Reader, STEPCAFControl_Reader, STEPControl_Reader):
        reader.ReadFile = _announcing(reader.ReadFile)
    for reader, name in ((BRepTools, "Read_s"), (RWStl, "ReadFile_s"), (StlAPI, "Read_s")):
        setattr(reader, name, staticmethod(_announcing(getattr(reader, name))))


def _announcing(read, fails=False):
    """The first text or path among the arguments is that of the file. Some models reckon with its absence."""

    @functools.wraps(read)
    def announce_and_read(*arguments, **named):
        path = next((each for each in (*arguments, *named.values()) if isinstance(each, (str, bytes, os.PathLike))), None)
        try:
            if path is not None:
                open(os.fsdecode(path), "rb").close()
        except OSError:
            if fails:
                raise
        return read(*arguments, **named)

    return announce_and_read


def _taking_texts(read):
    """STL files may also be texts, as OpenSCAD writes them, and the reader of solids takes none."""

    @functools.wraps(read)
    def read_any(mesher, file_name):
        try:
            return read(mesher, file_name)
        except ELib3MFException:
            if not os.fsdecode(file_name).endswith(".stl") or _count_solids(file_name) == 0:
                raise
        return _read_as_binary(file_name, functools.partial(read, mesher))

    return read_any


def _taking_all_solids(import_stl):
    """Of a text with several, OpenCascade reads the first one alone."""

    @functools.wraps(import_stl)
    def import_all(file_name, *arguments, **named):
        if _count_solids(file_name) < 2:
            return import_stl(file_name, *arguments, **named)
        return _read_as_binary(file_name, lambda copy: import_stl(copy, *arguments, **named))

    return import_all


def _count_solids(file_name):
    with open(os.fsdecode(file_name), "rb") as file:
        return file.read().lower().count(b"endsolid")


def _read_as_binary(file_name, read):
    with open(os.fsdecode(file_name), errors="replace") as file:
        corners = [words[1:] for words in map(str.split, file) if words and words[0].lower() == "vertex"]
    triangles = numpy.zeros(len(corners) // 3, [("normal", "<f4", 3), ("corners", "<f4", (3, 3)), ("unused", "<u2")])
    triangles["corners"] = numpy.array(corners, "<f4").reshape(-1, 3, 3)
    with tempfile.TemporaryDirectory() as folder:
        copy = os.path.join(folder, "copy.stl")
        with open(copy, "wb") as file:
            header = b"\xff" * 80  # with low bytes alone, OpenCascade may take the file for a text again
            file.write(header + len(triangles).to_bytes(4, "little") + triangles.tobytes())
        return read(copy)


def _refuse_pictures():
    """Joined or cut with a face that has triangles alone, OpenCascade gives nothing, or ends the whole process."""
    BRepAlgoAPI_BuilderAlgo.SetArguments = _taking_surfaces(BRepAlgoAPI_BuilderAlgo.SetArguments)
    for operation in (BRepAlgoAPI_BooleanOperation, BRepAlgoAPI_Splitter):
        operation.SetTools = _taking_surfaces(operation.SetTools)


def _taking_surfaces(take):
    def check_and_take(operation, given):
        if any(each.ShapeType() == TopAbs_FACE and not BRep_Tool.IsGeometric_s(TopoDS.Face(each)) for each in given):
            raise ValueError(
                "What import_stl gives can only be looked at. "
                'To join or cut it, make a solid of it: [part] = Mesher().read("part.stl")'
            )
        return take(operation, given)

    return check_and_take


def main():
    _announce_reads()
    _refuse_pictures()
    turn_texts()
    options = argparse.ArgumentParser()
    options.add_argument("--workspace", required=True)
    options.add_argument("--artifacts", required=True)
    options.add_argument("--parent-pid")
    arguments = options.parse_args()
    project = Project(arguments.workspace, os.path.join(arguments.artifacts, "project"))
    model = Model(project, arguments.artifacts)

    def read(entryPath, observedDependencies):
        return analyze(arguments.workspace, entryPath, observedDependencies, SCHEMA_ID)

    model_methods = {name: getattr(model, name) for name in ("evaluate", "measure", "mesh", "export", "snapshot", "restore")}
    serve("build123d", {"analyze": read}, model_methods, project.describe_failure, project.name_files)


main()
