import { Plane, ShaderChunk, type Vector3 } from 'three';

/** Takes away what lies on the outer side of its plane, or of both its planes, which leave a wedge open. */
export type Cut = readonly [Plane] | readonly [Plane, Plane];

export function isCutAway(point: Vector3, cuts: readonly Cut[]): boolean {
  return cuts.some((planes) => planes.every((plane) => plane.distanceToPoint(point) < 0));
}

/**
 * Moves the planes a little towards what stays. Of a face that lies in a plane, rounding would decide for each pixel
 * whether it is seen.
 */
export function deepen(cuts: readonly Cut[], depth: number): readonly Cut[] {
  const deeper = ({ normal, constant }: Plane) => new Plane(normal, constant - depth);
  return cuts.map(([one, other]) => (other ? [deeper(one), deeper(other)] : [deeper(one)]));
}

/** Returns the planes for a material, whose shader takes them in pairs. */
export function clippingPlanesOf(cuts: readonly Cut[]): Plane[] | null {
  return cuts.length > 0 ? cuts.flatMap(([one, other = one]) => [one, other]) : null;
}

/**
 * How far a place lies beyond each plane, from the distances of its triangle's corners. From their positions, rounding in
 * narrow triangles would take a face through a plane that lies close to it.
 *
 * At the rim of a shape, the middle of a pixel lies beside it, and would be kept where the shape itself is taken away.
 */
const beyondPlanes = 'centroid varying float vBeyondPlane[NUM_CLIPPING_PLANES];';

ShaderChunk.clipping_planes_pars_vertex = /* glsl */ `
#if NUM_CLIPPING_PLANES > 0
  ${beyondPlanes}
  uniform vec4 clippingPlanes[NUM_CLIPPING_PLANES];
#endif
`;

ShaderChunk.clipping_planes_vertex = /* glsl */ `
#if NUM_CLIPPING_PLANES > 0
  for (int i = 0; i < NUM_CLIPPING_PLANES; i++) {
    vBeyondPlane[i] = dot(-mvPosition.xyz, clippingPlanes[i].xyz) - clippingPlanes[i].w;
  }
#endif
`;

ShaderChunk.clipping_planes_pars_fragment = /* glsl */ `
#if NUM_CLIPPING_PLANES > 0
  ${beyondPlanes}
#endif
`;

// The library can take away what lies outside of any plane or outside of all of them, but not several wedges.
ShaderChunk.clipping_planes_fragment = /* glsl */ `
#if NUM_CLIPPING_PLANES > 0
  for (int i = 0; i < NUM_CLIPPING_PLANES; i += 2) {
    if (vBeyondPlane[i] > 0.0 && vBeyondPlane[i + 1] > 0.0) discard;
  }
#endif
`;
