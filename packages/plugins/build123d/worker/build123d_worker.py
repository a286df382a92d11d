"""Builds models that are written with build123d."""

import argparse
import itertools
import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))

import build123d_meshes as meshes
import build123d_shapes as shapes
from qiv_analysis import analyze
from qiv_arrays import write_arrays
from qiv_project import Project
from qiv_protocol import serve

SCHEMA_ID = "urn:zorlen:build123d:parameters"


class Worker:
    def __init__(self, workspace, artifacts):
        self._artifacts = artifacts
        self._project = Project(workspace)
        self._models = {}
        self._ids = itertools.count(1)

    def analyze(self, entryPath, observedDependencies):
        return analyze(self._project.workspace, entryPath, observedDependencies, SCHEMA_ID)

    def evaluate(self, entryPath, parameters):
        made, opened = self._project.run(entryPath, parameters)
        parts, mechanism = shapes.parts_of(made)
        handle_id = str(next(self._ids))
        self._models[handle_id] = parts
        return {"handleId": handle_id, "opened": opened, "partCount": len(parts), "mechanism": mechanism, "version": shapes.version()}

    def measure(self, handleId):
        return {"diagonal": meshes.diagonal_of(self._models[handleId])}

    def mesh(self, handleId, linearTolerance, angularTolerance, includeEdges):
        """Angles are in radians, lengths in millimetres."""
        described, arrays = [], []
        for part in self._models[handleId]:
            faces = meshes.mesh_faces(part, linearTolerance, angularTolerance)
            lines = meshes.draw_edges(part, linearTolerance) if includeEdges or not faces.triangles else meshes.Lines()
            described.append({
                "name": part.name,
                "color": part.color,
                "opacity": part.opacity,
                "faceSizes": faces.sizes,
                "edgeSizes": lines.sizes,
            })
            arrays += [faces.vertices, faces.normals, faces.triangles, lines.points]
        artifact = write_arrays(self._artifacts, f"mesh-{next(self._ids)}", {"parts": described}, arrays)
        return {
            **artifact,
            "triangles": sum(len(triangles) for triangles in arrays[2::4]) // 3,
            "vertices": sum(len(vertices) for vertices in arrays[0::4]) // 3,
        }

    def export(self, handleId, format):
        path = os.path.join(self._artifacts, f"model-{next(self._ids)}.{format}")
        shapes.write_step(self._models[handleId], path)
        return {"artifactPath": path, "byteLength": os.path.getsize(path)}

    def release(self, handleId):
        self._models.pop(handleId, None)


def main():
    options = argparse.ArgumentParser()
    options.add_argument("--workspace", required=True)
    options.add_argument("--artifacts", required=True)
    options.add_argument("--parent-pid")
    arguments = options.parse_args()
    worker = Worker(arguments.workspace, arguments.artifacts)
    methods = {name: getattr(worker, name) for name in ("analyze", "evaluate", "measure", "mesh", "export", "release")}
    serve("build123d", methods, worker._project.describe_failure)


main()
