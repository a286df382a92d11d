/*
 * Answers from a client's reported capabilities what can be asked of its kernels, and words the
 * refusals where something can't. The checks rest on two traits of a route: no transcoderId means
 * that the kernel exports directly, and hasOption tells whether its schema declares an option. A
 * missing BRep route is returned as a failed answer, but a missing region route is thrown, so
 * callers handle the two differently. canonicalMeshIntent records what was asked of a mesh next to
 * what was given.
 */
import { isPlainRecord, type JsonObject } from '@zorlen/core';
import { MetrovaError, meshMatchers, metrovaCodes, type MetrovaDiagnostic } from '@zorlen/metrova';
import type { CapabilityRoute } from '@zorlen/runtime';
import type { RuntimeClient } from '@zorlen/runtime/client';
import type { Meshing } from './meshing.ts';

/**
 * Two opposite corners, with one number per axis. The type doesn't fix how many axes there are.
 */
export interface Region {
  readonly min: readonly number[];
  readonly max: readonly number[];
}

type Capable = Pick<RuntimeClient, 'capabilities'>;

/** The extensions of the models that a client's kernels build. */
export function kernelExtensions({ capabilities }: Capable): string[] {
  if (!capabilities) {
    throw new Error(
      'qivClientExporter needs a client that reports its kernels, or explicit extensions.',
    );
  }
  // Leading dots are taken off before the comparison, so '.ts' and 'ts' give one 'ts'. A wildcard
  // names no extension and is dropped, as is an empty string.
  const extensions = capabilities.registrations
    .filter(({ kind }) => kind === 'kernel')
    .flatMap((kernel) => kernel.extensions.map((extension) => extension.replace(/^\./, '')));
  return Array.from(
    new Set(extensions.filter((extension) => extension !== '' && extension !== '*')),
  );
}

/** How a mesh was asked for, and what was given: tests always measure millimetres with Z up. */
export function canonicalMeshIntent(
  format: 'glb',
  tessellation: Meshing['tessellation'],
  options: JsonObject,
) {
  // Without a tessellation this is undefined, and spreading it below adds no key to either record.
  const coarseness = tessellation && { tessellation: { ...tessellation } };
  return {
    options,
    sourceUnit: 'mm',
    provenance: {
      requested: { format, ...coarseness },
      honored: {
        format,
        coordinateSystem: 'z-up',
        unit: { length: 'millimeter' },
        sourceUnit: 'mm',
        ...coarseness,
      },
    },
  } as const;
}

/**
 * Without a kernelId the message speaks of the whole runtime. A given route is one that exists but
 * isn't direct BRep, and its provenance shows why it didn't count.
 */
export function kernelBrepUnsupported(kernelId?: string, route?: CapabilityRoute) {
  const kernel = kernelId === undefined ? 'No kernel in this runtime' : `Kernel '${kernelId}'`;
  const diagnostic: MetrovaDiagnostic = {
    code: metrovaCodes.kernelBrepUnsupported,
    severity: 'error',
    message: `${kernel} has no direct STEP/BRep export route, so exact BRep evidence is unavailable and BRep matchers are unsupported on ${kernelId === undefined ? 'it' : 'this kernel'}.`,
    suggestion:
      "Keep the requirement and report it as unsupported on this kernel. Load mesh evidence with loadModel({ file, format: 'glb' }) for the requirements a mesh can answer.",
    details: {
      format: 'step',
      ...(kernelId !== undefined && { kernelId }),
      ...(route && { route: provenanceOf(route) }),
      meshAlternative: { format: 'glb', matchers: meshMatchers },
    },
  };
  return { success: false, diagnostics: [diagnostic] } as const;
}

function provenanceOf({ fidelity, sourceFormat, transcoderId }: CapabilityRoute): JsonObject {
  return {
    fidelity,
    ...(sourceFormat !== undefined && { sourceFormat }),
    ...(transcoderId !== undefined && { transcoderId }),
  };
}

export interface RegionRequest {
  readonly file: string;
  readonly format: string;
  readonly region: Region;
  readonly kernelId?: string | undefined;
}

/** Throws unless a kernel can export a part of the model by itself. */
export function assertRegionRoute(
  { capabilities }: Capable,
  { file, format, region, kernelId }: RegionRequest,
): void {
  // Without a kernelId the routes of all kernels count, so one that can crop is enough to pass.
  const routes = (capabilities?.routes ?? []).filter(
    (route) =>
      route.targetFormat === format && (kernelId === undefined || route.kernelId === kernelId),
  );
  // The kernel itself has to declare the option: a route through a transcoder doesn't count, even
  // if it has one named 'region'.
  const canCrop = routes.some(
    (route) => route.transcoderId === undefined && hasOption(route, 'region'),
  );
  if (canCrop) return;
  // Routes without a kernelId vanish through the empty array, and a kernel with several routes is
  // named once.
  const kernelIds = Array.from(new Set(routes.flatMap((route) => route.kernelId ?? [])));
  const named = kernelIds.length > 0 ? ` (${kernelIds.join(', ')})` : '';
  throw new MetrovaError([
    {
      code: metrovaCodes.modelRegionUnsupported,
      severity: 'error',
      message: `No direct ${format.toUpperCase()} export of this Runtime${named} declares a region option, so Metrova cannot crop '${file}' before admission.`,
      suggestion:
        'Load the whole model; if it exceeds a host limit, report the claim as not decided at this capacity. A region load needs a kernel whose GLB export crops, such as Granulith, and only scopes a separate claim to that region.',
      details: { file, format, region: { min: [...region.min], max: [...region.max] }, kernelIds },
    },
  ]);
}

/**
 * Only the schema's own properties count, so a name such as 'toString' isn't found by inheritance.
 * A route without export options has none.
 */
export function hasOption({ exportOptions }: CapabilityRoute, name: string): boolean {
  const properties = exportOptions?.schema['properties'];
  return isPlainRecord(properties) && Object.hasOwn(properties, name);
}

/** Whether an export was cropped to what was asked for. For exporters that report the region; none does yet. */
export function sameRegion(reported: unknown, region: Region): boolean {
  if (!isPlainRecord(reported)) return false;
  // Numbers must be equal exactly, so a corner reported as 0.1 doesn't match 0.10001. The lengths
  // are compared too, as [0, 0, 0] would otherwise match [0, 0, 0, 5].
  return (['min', 'max'] as const).every((end) => {
    const corner = reported[end];
    return (
      Array.isArray(corner) &&
      corner.length === region[end].length &&
      corner.every((value, axis) => value === region[end][axis])
    );
  });
}
