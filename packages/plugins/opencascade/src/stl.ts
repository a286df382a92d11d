import { uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import {
  occtExplicitTessellationDefaults,
  toMeshTolerances,
  withScratchFile,
  type MeshTolerances,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import type { ExportFile } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';

import type { OpencascadeHandle } from './shapes.ts';
import type { StlExportOptions } from './stl-options.ts';
import { resolveOpencascadeTessellation } from './tessellation.ts';

/** Writes a file for each shape, named after it and in millimetres. */
export function exportOpencascadeStl(
  oc: OpenCascadeInstance,
  handle: OpencascadeHandle,
  { tessellation, coordinateSystem }: StlExportOptions,
): ExportFile[] {
  const { export: explicitDefaults } = occtExplicitTessellationDefaults;
  const request = { tessellation, explicitDefaults };
  const tolerances = toMeshTolerances(resolveOpencascadeTessellation(oc, handle, request));
  const usedNames: UsedNames = new Map();
  return handle.map(({ shape, name }) => {
    using turned = copyInto(oc, shape, coordinateSystem);
    const bytes = writeStl(oc, turned, tolerances);
    if (!bytes) throw new Error(`The shape "${name}" has no faces to export.`);
    const fileName = uniqueShapeName(name.replaceAll(/[/\\:*?"<>|]/g, '-'), usedNames);
    return createExportFile('stl', `${fileName}.stl`, bytes);
  });
}

/** A copy has a mesh of its own, and the shape keeps that of its view. */
function copyInto(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  coordinateSystem: StlExportOptions['coordinateSystem'],
): TopoDS_Shape {
  using turn = new oc.gp_Trsf();
  if (coordinateSystem === 'y-up') {
    using origin = new oc.gp_Pnt(0, 0, 0);
    using right = new oc.gp_Dir(1, 0, 0);
    using axis = new oc.gp_Ax1(origin, right);
    turn.SetRotation(axis, -Math.PI / 2);
  }
  using copy = new oc.BRepBuilderAPI_Transform(shape, turn, true, false);
  return copy.Shape();
}

function writeStl(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  { linearTolerance, angularTolerance }: MeshTolerances,
): Uint8Array | undefined {
  oc.ReplicadMeshExtractor.mesh(shape, linearTolerance, angularTolerance);
  using writer = new oc.StlAPI_Writer();
  using range = new oc.Message_ProgressRange();
  return withScratchFile(oc, (path) =>
    writer.Write(shape, path, range) ? oc.FS.readFile(path) : undefined,
  );
}
