import type { ExportArtifact, ExportRequest } from '@zorlen/metrova';
import { glbBounds } from '@zorlen/model-clients/container';
import type { TessellationReport } from '@zorlen/runtime';
import type { RuntimeDocument } from '@zorlen/runtime/client';

/**
 * How finely exact solids are meshed for tests, by their longest side in millimetres: fine enough for the usual tolerance
 * of a claim. But a ring of a metre would take half a minute, and tiny parts would be hardly more than their tolerance. With
 * the angle, the volume of a rod is right to a thousandth.
 */
export function testTolerances(size: number) {
  const ofSmall = size > 0 ? Math.max(0.001, size / 1000) : Infinity;
  return {
    linearTolerance: Math.max(Math.min(0.01, ofSmall), size / 20_000),
    angularTolerance: 8,
  };
}

/** How the mesh of a model is asked for, and how far it may lie off the model's surfaces. */
export interface Meshing {
  readonly tessellation?: (Asked & { readonly segments?: number }) | undefined;
  /** Millimetres. */
  readonly accuracy: number;
  /** The true box of the model, in millimetres with Z up. */
  readonly bounds?: ExportArtifact['bounds'];
}

type Asked = NonNullable<ExportRequest['tessellation']>;

/** For kernels with exact solids, which are meshed as finely as one likes. */
export async function meshingOfSolids(document: RuntimeDocument, asked?: Asked): Promise<Meshing> {
  const { bounds, size } = await lookAt(document);
  const tessellation = { ...testTolerances(size), ...asked };
  return { tessellation, accuracy: tessellation.linearTolerance, bounds };
}

/** For kernels that mesh while the model runs. Their models decide about some of it, and are no finer than that. */
export async function meshingOfMeshes(document: RuntimeDocument, asked?: Asked): Promise<Meshing> {
  const { size, report } = await lookAt(document);
  if (report?.voxelSize !== undefined) {
    return { tessellation: asked, accuracy: report.voxelSize / 8 };
  }
  const quarter = Math.ceil(90 / affordableAngle(report)); // whole sides: circles reach their full size along the axes
  const shortestSide = size > 0 ? Math.min(SHORTEST_SIDE, size / 1000) : SHORTEST_SIDE;
  const { linearTolerance = shortestSide, angularTolerance = 90 / quarter } = asked ?? {};
  const onLarge = (size / 2) * (1 - Math.cos((angularTolerance * Math.PI) / 360));
  const onSmall = 0.15 * linearTolerance; // circles have five sides at least
  return {
    tessellation: {
      linearTolerance,
      angularTolerance,
      ...(report?.segments !== undefined && { segments: Math.round(360 / angularTolerance) }),
    },
    accuracy: Math.max(onLarge, onSmall),
  };
}

const SHORTEST_SIDE = 0.05; // mm, of the circles that a model leaves to its kernel; tiny models need shorter ones
const FINEST_ANGLE = 3; // degrees, with which the volume of a rod is as accurate as claims mostly ask for

/**
 * The triangles of a ball grow with the square of its sides, so only models of few triangles get as many sides as one
 * would like. Kernels that count segments by themselves also combine solids slowly.
 */
function affordableAngle(report: TessellationReport | undefined): number {
  const { segments, triangles = 0 } = report ?? {};
  const [usual, affordable] = segments === undefined ? [12, 50_000] : [360 / segments, 10_000];
  return Math.min(usual, Math.max(FINEST_ANGLE, usual * Math.sqrt(triangles / affordable)));
}

/** Reads the model's view, which is mostly there already. It also tells the true box of round parts. */
async function lookAt(document: RuntimeDocument) {
  const outcome = await document.view().read();
  if (outcome.superseded || !outcome.rendering.success) return { size: 0 };
  const { artifact } = outcome.rendering;
  const bounds = artifact.content instanceof Uint8Array ? glbBounds(artifact.content) : undefined;
  return {
    bounds,
    size: bounds ? Math.max(...bounds.max.map((end, axis) => end - bounds.min[axis]!)) : 0,
    report: artifact['tessellation'] as TessellationReport | undefined,
  };
}
