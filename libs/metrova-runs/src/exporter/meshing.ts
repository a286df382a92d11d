import type { ExportArtifact, ExportRequest } from '@zorlen/metrova';
import { glbBounds } from '@zorlen/model-clients/container';
import type { TessellationReport } from '@zorlen/runtime';
import type { RuntimeDocument } from '@zorlen/runtime/client';

/**
 * How finely exact solids are meshed for tests, by their longest side in millimetres: fine enough for the usual tolerance
 * of a claim, but a ring of a metre would take half a minute. The angle is the one with which their kernels export by
 * themselves.
 */
export const testTolerances = (size: number) => ({
  linearTolerance: Math.max(0.01, size / 20_000),
  angularTolerance: 10,
});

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
  const { linearTolerance } = testTolerances(size);
  const tessellation = { linearTolerance, ...asked };
  return { tessellation, accuracy: tessellation.linearTolerance, bounds };
}

/** Circles that a model leaves to the kernel: fine enough for the usual tolerance of a volume. */
const circles = { linearTolerance: 0.05, angularTolerance: 3 };

/** For kernels that mesh while the model runs. Their models decide about some of it, and are no finer than that. */
export async function meshingOfMeshes(document: RuntimeDocument, asked?: Asked): Promise<Meshing> {
  const { size, report } = await lookAt(document);
  if (report?.voxelSize !== undefined) {
    return { tessellation: asked, accuracy: report.voxelSize / 8 };
  }
  const segments = asked ? undefined : affordableSegments(report);
  const { linearTolerance, angularTolerance } = { ...circles, ...asked };
  const angle = segments === undefined ? angularTolerance : 360 / segments;
  const onLarge = (size / 2) * (1 - Math.cos((angle * Math.PI) / 360));
  const onSmall = segments === undefined ? 0.15 * linearTolerance : 0; // their sides have that length, and are five at least
  return {
    tessellation: segments === undefined ? { linearTolerance, angularTolerance } : { segments },
    accuracy: Math.max(onLarge, onSmall),
  };
}

/**
 * Kernels that count segments run the model again for others, and combine solids slowly. The triangles of a ball grow with
 * the square of its segments, so only models of few triangles get as many segments as one would like.
 */
function affordableSegments(report: TessellationReport | undefined): number | undefined {
  if (report?.segments === undefined) return undefined;
  const affordable = report.segments * Math.sqrt(10_000 / Math.max(1, report.triangles));
  const wanted = Math.min(360 / circles.angularTolerance, affordable);
  return Math.max(report.segments, 4 * Math.floor(wanted / 4)); // in fours, circles reach their full size along the axes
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
