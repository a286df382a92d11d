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

// The library can take away what lies outside of any plane or outside of all of them, but not several wedges.
ShaderChunk.clipping_planes_fragment = /* glsl */ `
#if NUM_CLIPPING_PLANES > 0
  for (int i = 0; i < NUM_CLIPPING_PLANES; i += 2) {
    vec4 one = clippingPlanes[i];
    vec4 other = clippingPlanes[i + 1];
    if (dot(vClipPosition, one.xyz) > one.w && dot(vClipPosition, other.xyz) > other.w) discard;
  }
#endif
`;

// At the rim of a shape, the middle of a pixel lies beside it, and would be kept where the shape itself is taken away.
for (const chunk of ['clipping_planes_pars_vertex', 'clipping_planes_pars_fragment'] as const) {
  ShaderChunk[chunk] = ShaderChunk[chunk].replace('varying', 'centroid varying');
}
