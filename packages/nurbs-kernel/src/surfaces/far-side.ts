import type { Cone, Surface, Torus } from './data.ts';

/**
 * Cones go on beyond their tip, and a torus whose tube is thicker than its ring is wide has a second skin within, between
 * two tips. There the formulas reach across the axis. Files of other programs have faces there too, and a face lies on
 * one side of the tips, so its surface is held to that side: `isOnFarSide` then tells by the range alone.
 */
export function heldToSide(surface: Surface, usedV: number): Surface {
  if (surface.kind === 'cone') {
    const { radius, halfAngle } = surface;
    const sin = Math.sin(halfAngle);
    if (radius + usedV * sin >= 0) return surface;
    const tip = -radius / sin;
    return { ...surface, v: usedV < tip ? [-Infinity, tip] : [tip, Infinity] };
  }
  if (surface.kind === 'torus') {
    const { major, minor } = surface;
    if (major + minor * Math.cos(usedV) >= 0) return surface;
    const tip = Math.acos(-major / minor);
    const turn = 2 * Math.PI * Math.floor(usedV / (2 * Math.PI));
    return { ...surface, v: [turn + tip, turn + 2 * Math.PI - tip] };
  }
  return surface;
}

/** Whether all of the surface reaches across its axis. */
export function isOnFarSide(surface: Cone | Torus): boolean {
  const [from, to] = surface.v;
  if (surface.kind === 'cone') {
    const sin = Math.sin(surface.halfAngle);
    const reach = Math.max(surface.radius + from * sin, surface.radius + to * sin);
    return reach <= ROUNDING * surface.radius;
  }
  const { major, minor } = surface;
  if (minor <= major) return false;
  const reachAt = (v: number) => major + minor * Math.cos(v);
  return Math.max(reachAt(from), reachAt(to)) <= ROUNDING * minor && reachAt((from + to) / 2) < 0;
}

const ROUNDING = 1e-12;
