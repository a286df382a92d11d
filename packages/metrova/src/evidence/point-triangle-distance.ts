/**
 * The square of the distance from a point to a triangle, whose nine numbers start at `at`. It is asked for a million times
 * to compare two surfaces, so it makes no objects.
 */
export function pointTriangleDistanceSquared(
  x: number,
  y: number,
  z: number,
  corners: Float64Array,
  at: number,
): number {
  const ax = corners[at]! - x;
  const ay = corners[at + 1]! - y;
  const az = corners[at + 2]! - z;
  const abx = corners[at + 3]! - x - ax;
  const aby = corners[at + 4]! - y - ay;
  const abz = corners[at + 5]! - z - az;
  const acx = corners[at + 6]! - x - ax;
  const acy = corners[at + 7]! - y - ay;
  const acz = corners[at + 8]! - z - az;
  // The triangle's points are a + s ab + t ac. Which s and t are nearest depends on where the point lies before it.
  const ab = abx * abx + aby * aby + abz * abz;
  const ac = acx * acx + acy * acy + acz * acz;
  const mixed = abx * acx + aby * acy + abz * acz;
  const toAb = -(ax * abx + ay * aby + az * abz);
  const toAc = -(ax * acx + ay * acy + az * acz);
  const divisor = ab * ac - mixed * mixed;
  const s = (ac * toAb - mixed * toAc) / divisor;
  const t = (ab * toAc - mixed * toAb) / divisor;
  if (!(s >= 0 && t >= 0 && s + t <= 1)) {
    // Outside, or a triangle without an area: the nearest point lies on one of the edges.
    const alongAb = within(toAb / ab);
    const alongAc = within(toAc / ac);
    const edge = ab - 2 * mixed + ac;
    const alongBc = within((ab - mixed - toAb + toAc) / edge);
    const onAb = squared(alongAb, 0);
    const onAc = squared(0, alongAc);
    const onBc = squared(1 - alongBc, alongBc);
    return Math.min(onAb, onAc, onBc);
  }
  return squared(s, t);

  function squared(s: number, t: number): number {
    const dx = ax + s * abx + t * acx;
    const dy = ay + s * aby + t * acy;
    const dz = az + s * abz + t * acz;
    return dx * dx + dy * dy + dz * dz;
  }
}

/** No number means an edge without a length, whose ends are one. */
function within(share: number): number {
  return share > 0 ? Math.min(share, 1) : 0;
}
