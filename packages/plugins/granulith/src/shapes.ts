/*
 * Turns the shapes a model returned into triangle meshes, along with a report of what that took.
 * Shapes go one after another through meshSource, which passes a ready mesh on or has the runtime
 * mesh a body into a sink. The results are gathered as measured shapes, from which both the
 * handle's shapes and the summed report are made. The types here also describe the handle that
 * renders, exports and snapshots read.
 */
import type { JsonValue } from '@zorlen/core';
import type { TessellationReport } from '@zorlen/runtime';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import {
  Body,
  box,
  fromMesh,
  intersect,
  type Lane,
  type MeshingFigures,
  type MeshingOptions,
  type VoxelMesher,
} from '@zorlen/voxels';
import type { NamedShape } from './authored-shapes.ts';
import type { Material, ModelResources } from './materials.ts';
import { createGranulithMeshSink, type CollectedMesh } from './mesh-sink.ts';
import type { Region } from './options.ts';

/** What an evaluation leaves for renders and exports. */
export interface GranulithHandle {
  readonly shapes: readonly GranulithShape[];
  /** The pictures that materials name. */
  readonly resources?: ModelResources;
  /** The part of the model that was built, if not all of it. */
  readonly region?: Region;
  readonly tessellation?: VoxelTessellationReport;
  /** How the shapes move, as the model wrote it. */
  readonly mechanism?: JsonValue;
  readonly mechanismIssues?: readonly KernelIssue[];
}

export interface GranulithShape extends CollectedMesh {
  readonly name: string;
  readonly material?: Material;
  readonly lane: Lane;
}

/**
 * The two voxel figures are missing when no shape went through the runtime; adaptivity is missing
 * when it is zero or wasn't set.
 */
export interface VoxelTessellationReport extends TessellationReport {
  readonly memoryBytes?: number;
  readonly activeVoxels?: number;
  readonly adaptivity?: number;
}

export interface ShapeMeshing extends MeshingOptions {
  readonly runtime: VoxelMesher;
  readonly lane: Lane;
  readonly region?: Region | undefined;
  readonly signal: AbortSignal;
}

interface MeasuredShape {
  readonly shape: GranulithShape;
  /** Milliseconds. */
  readonly elapsed: number;
  /** The figures of a body's meshing. The model's own meshes have no voxels, and so no figures. */
  readonly figures?: MeshingFigures | undefined;
}

export async function meshShapes(
  shapes: readonly NamedShape[],
  meshing: ShapeMeshing,
): Promise<Pick<GranulithHandle, 'shapes' | 'tessellation'>> {
  const measured: MeasuredShape[] = [];
  // Shapes are awaited in turn, so their order is kept and the elapsed times don't overlap.
  for (const { source, ...looks } of shapes) {
    const start = performance.now();
    const { mesh, figures } = await meshSource(source, meshing);
    const { triangles } = mesh;
    // With a region, an empty result only means that the crop left nothing, so the shape is
    // dropped from both the list and the report. Without one it is an error, because the shape
    // would vanish unnoticed.
    if (triangles.length === 0) {
      if (meshing.region) continue; // it lies elsewhere
      throw new TypeError(
        `Granulith shape '${looks.name}' is empty at a voxelSize of ${meshing.voxelSize} mm. Choose a smaller one if the shape is thin, or return [] for an empty scene.`,
      );
    }
    const shape = { ...looks, ...mesh, lane: meshing.lane };
    measured.push({ shape, elapsed: performance.now() - start, figures });
  }
  return {
    shapes: measured.map(({ shape }) => shape),
    tessellation: tessellationOf(measured, meshing),
  };
}

async function meshSource(
  source: Body | CollectedMesh,
  { runtime, voxelSize, adaptivity, region, signal }: ShapeMeshing,
): Promise<{ readonly mesh: CollectedMesh; readonly figures?: MeshingFigures }> {
  // A ready mesh is handed on as it is, at its own resolution and without figures. With a region
  // it can't take this way out: the crop works on bodies, so the mesh becomes one and is meshed
  // anew at voxelSize.
  if (!region && !(source instanceof Body)) return { mesh: source };
  const body = source instanceof Body ? source : fromMesh(source);
  const cropped = region ? intersect(body, box(region.min, region.max)) : body;
  const sink = createGranulithMeshSink();
  // Checks for an abort before each chunk is stored, beside the signal that the runtime gets
  // itself.
  const write: typeof sink.write = (chunk) => {
    checkAbort();
    sink.write(chunk);
  };
  const figures = await runtime.mesh(cropped, { voxelSize, adaptivity }, write, signal);
  return { mesh: sink.finish(), figures };
}

function tessellationOf(
  measured: readonly MeasuredShape[],
  { voxelSize, adaptivity }: MeshingOptions,
): VoxelTessellationReport {
  const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0);
  // Shapes without figures contribute an empty list here, so they drop out of the voxel sums but
  // still count below.
  const figures = measured.flatMap((shape) => shape.figures ?? []);
  // Both arrays are flat with three numbers to an entry: a cube of 36 indices counts as 12
  // triangles. Adaptivity is left out when zero, which matters because snapshotTessellation
  // refuses a stored 0.
  return {
    triangles: sum(measured.map(({ shape }) => shape.triangles.length / 3)),
    vertices: sum(measured.map(({ shape }) => shape.vertices.length / 3)),
    elapsed: sum(measured.map(({ elapsed }) => elapsed)),
    voxelSize,
    ...(figures.length > 0 && {
      memoryBytes: sum(figures.map(({ memoryBytes }) => memoryBytes)),
      activeVoxels: sum(figures.map(({ activeVoxels }) => activeVoxels)),
    }),
    ...(adaptivity && { adaptivity }),
  };
}
