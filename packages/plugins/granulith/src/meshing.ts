/*
 * Decides whether a request for larger triangles can be met, and gives the options for meshing. A
 * request without adaptivity passes in either lane and with any version; the others must be in the
 * fast lane and have a suitable runtime. Refusals carry the request's values in their details.
 */
import type { KernelIssue } from '@zorlen/types';
import type { Lane } from '@zorlen/voxels';
import { GranulithBuildError } from './build-error.ts';
import { kernelId } from './identity.ts';

interface MeshingRequest {
  readonly meshAdaptivity: number | undefined;
  readonly lane: Lane;
  /** The version of the voxel runtime. */
  readonly version: string;
}

/** The options that bodies are meshed with: none where all triangles shall be as small as the voxels. */
export function resolveGranulithMeshing(request: MeshingRequest): { readonly adaptivity?: number } {
  const { lane, version } = request;
  const adaptivity = request.meshAdaptivity ?? 0;
  // Written as a negation so that NaN ends here too. Negative numbers, which the options schema
  // lets through, also mean uniform meshing.
  if (!(adaptivity > 0)) return {};
  // Tested before the version, so an exact request on an old runtime is told about the lane.
  if (lane === 'exact') {
    throw refuse(request, {
      code: 'REPRESENTATION_UNSUPPORTED',
      message: `Granulith meshes the exact lane uniformly: adaptive meshing (meshAdaptivity ${adaptivity}) changes the bytes the exact lane reproduces. Use lane: 'fast' for an adaptive view, or meshAdaptivity: 0.`,
      details: { refusal: 'GRANULITH_MESHING_EXACT_LANE' },
    });
  }
  // The final dot matters: "0.1.7" matches, "0.10.0" doesn't.
  if (version.startsWith('0.1.')) {
    throw refuse(request, {
      code: 'KERNEL_CAPABILITY_MISSING',
      message: `Granulith ${version} cannot mesh adaptively (meshAdaptivity ${adaptivity}): its toMesh() takes no options. Use meshAdaptivity: 0 for the uniform mesh.`,
      details: { capability: 'GRANULITH_ADAPTIVE_MESHING' },
    });
  }
  return { adaptivity };
}

function refuse(
  { meshAdaptivity = 0, lane, version }: MeshingRequest,
  { details, ...issue }: Pick<KernelIssue, 'code' | 'message' | 'details'>,
): GranulithBuildError {
  const facts = { producer: { kernelId }, meshAdaptivity, lane, version, ...details };
  return new GranulithBuildError([
    { ...issue, type: 'runtime', severity: 'error', details: facts },
  ]);
}
