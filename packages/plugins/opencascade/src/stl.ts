/*
 * Writes the faces of each shape into an STL file of its own. One set of tolerances, settled over
 * the whole handle, applies to all files. Each shape is copied with its placement and the turn of
 * the axes worked into the geometry, then the copy is meshed, written to a scratch file and read
 * back. A shape that gives no bytes becomes a warning instead of a file.
 */
import { uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import {
  createEmptyShapeIssue,
  meshEachFace,
  occtExplicitTessellationDefaults,
  toMeshTolerances,
  withScratchFile,
  type MeshTolerances,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import type { ExportFile, KernelExportResult } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';
import type { OpencascadeHandle } from './shapes.ts';
import type { StlExportOptions } from './stl-options.ts';
import { resolveOpencascadeTessellation } from './tessellation.ts';

/** Writes a file for each shape with faces, named after it and in millimetres. */
export function exportOpencascadeStl(
  oc: OpenCascadeInstance,
  handle: OpencascadeHandle,
  { tessellation, coordinateSystem }: StlExportOptions,
): KernelExportResult {
  const { export: explicitDefaults } = occtExplicitTessellationDefaults;
  const request = { tessellation, explicitDefaults };
  const tolerances = toMeshTolerances(resolveOpencascadeTessellation(oc, handle, request));
  const usedNames: UsedNames = new Map();
  const files: ExportFile[] = [];
  const issues: KernelIssue[] = [];
  for (const { shape, name } of handle) {
    // The copy is freed at the end of each round, when its bytes have already been read.
    using turned = turnedCopyOf(oc, shape, coordinateSystem);
    const bytes = writeStl(oc, turned, tolerances);
    const fileName = uniqueFileName(name, usedNames);
    if (bytes) {
      files.push(createExportFile('stl', `${fileName}.stl`, bytes));
    } else {
      const reason = 'it has no faces, so there is no STL file of it';
      issues.push(createEmptyShapeIssue({ kernelId, name, reason }));
    }
  }
  return { files, issues };
}

/** Some disks take "Lid.stl" and "lid.stl" for one file. */
function uniqueFileName(name: string, usedNames: UsedNames): string {
  // These characters aren't allowed in file names everywhere: "Lid 1/2" becomes "Lid 1-2".
  const admitted = name.replaceAll(/[/\\:*?"<>|]/g, '-');
  const wanted = admitted.toLowerCase();
  // Names are compared in lower case, but the file keeps its capitals. For "Lid" after "lid" the
  // lookup gives "lid" with a suffix, and what follows the first three characters is appended to
  // "Lid".
  return admitted + uniqueShapeName(wanted, usedNames).slice(wanted.length);
}

/**
 * A copy has a mesh of its own, and the shape keeps that of its view. Its parts stand where they are by their geometry
 * alone, since the writer would turn solids inside out that a location mirrors.
 */
function turnedCopyOf(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  coordinateSystem: StlExportOptions['coordinateSystem'],
): TopoDS_Shape {
  // Without a rotation this stays the identity, which is right for Z up.
  using turn = new oc.gp_Trsf();
  if (coordinateSystem === 'y-up') {
    using origin = new oc.gp_Pnt(0, 0, 0);
    using right = new oc.gp_Dir(1, 0, 0);
    using axis = new oc.gp_Ax1(origin, right);
    // A quarter turn about X takes (0, 0, 1) to (0, 1, 0), and (0, 1, 0) to (0, 0, -1).
    turn.SetRotation(axis, -Math.PI / 2);
  }
  using builder = new oc.TopoDS_Builder();
  // Not freed here, since the caller owns the copy.
  const copy = new oc.TopoDS_Compound();
  builder.MakeCompound(copy);
  const { TopAbs_SHAPE, TopAbs_SOLID, TopAbs_SHELL, TopAbs_FACE } = oc.TopAbs_ShapeEnum;
  // Each pair names what to look for and the whole to stay out of, so no face is taken twice: a
  // box comes in as a solid, and its shell and faces are skipped. Loose edges and wires match no
  // pair and are left out.
  const kinds = [
    [TopAbs_SOLID, TopAbs_SHAPE],
    [TopAbs_SHELL, TopAbs_SOLID],
    [TopAbs_FACE, TopAbs_SHELL],
  ] as const;
  for (const [kind, whole] of kinds) {
    using parts = new oc.TopExp_Explorer(shape, kind, whole); // that belong to no whole
    for (; parts.More(); parts.Next()) {
      using part = parts.Current();
      using placed = transformGeometry(oc, part, turn);
      builder.Add(copy, placed);
    }
  }
  return copy;
}

function transformGeometry(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  change: InstanceType<OpenCascadeInstance['gp_Trsf']>,
): TopoDS_Shape {
  using location = shape.Location();
  using placement = location.Transformation();
  // The placement applies first and the turn after it: with Y up, the origin of a part placed at
  // (0, 0, 5) ends at (0, 5, 0).
  placement.PreMultiply(change);
  using nowhere = new oc.TopLoc_Location();
  // The placement is already part of the change, so it has to come off the shape, or it would
  // apply twice.
  using unplaced = shape.Located(nowhere);
  // True copies the geometry, where a mere motion would otherwise only set a location. False
  // leaves the mesh behind.
  using changed = new oc.BRepBuilderAPI_Transform(unplaced, placement, true, false);
  return changed.Shape();
}

function writeStl(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  tolerances: MeshTolerances,
): Uint8Array | undefined {
  // The writer only puts out triangles that are already on the faces, so meshing comes first.
  meshEachFace(oc, shape, tolerances);
  using writer = new oc.StlAPI_Writer();
  using range = new oc.Message_ProgressRange();
  return withScratchFile(oc, (path) =>
    writer.Write(shape, path, range) ? oc.FS.readFile(path) : undefined,
  );
}
