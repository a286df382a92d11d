import { ShaderChunk, type Plane, type Vector3 } from 'three';

/** Takes away what lies on the outer side of its plane, or of both its planes, which leave a wedge open. */
export type Cut = readonly [Plane] | readonly [Plane, Plane];

export function isCutAway(point: Vector3, cuts: readonly Cut[]): boolean {
  return cuts.some((planes) => planes.every((plane) => plane.distanceToPoint(point) < 0));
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
