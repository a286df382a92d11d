import { _allSegs } from './bridge.ts';
import type { Complex } from './complex.ts';
import { type Box2, boxOf, extent } from './crossings.ts';
import { distance } from './distance.ts';
import type { CornerStyle, Region } from './pieces.ts';
import { type Seg, turn } from './segments.ts';
import { insideOf } from './winding.ts';

/**
 * Whether a region is `source` moved by `d`: its outline keeps the distance and lies on the right side, and none is
 * missing.
 */
export function _offsetValid(
  result: Region,
  source: Region,
  d: number,
  corners: CornerStyle,
): boolean {
  if (result.length === 0) return false;
  const by = Math.abs(d);
  const border = _allSegs(source);
  const tol = 1e-6 * (extent(border) + by);
  const halfTurn = corners === 'round' ? 0 : widestTurn(source, -d) / 2;
  const least = corners === 'chamfer' ? by * Math.cos(halfTurn) : by;
  const most = corners === 'sharp' ? Infinity : by + tol;
  const toBorder = distanceTo(border);
  const isInside = insideOf(source);
  const isKept = _allSegs(result).every((s) =>
    [0.25, 0.5, 0.75].every((share) => {
      const point = s.at(s.length * share);
      const away = toBorder(point);
      if (away < least - tol || away > most) return false;
      return away <= tol || isInside(point) === d < 0;
    }),
  );
  if (!isKept) return false;
  // The source's border is passed, and what lies further off than the corners reach is not.
  const reach = 1.01 * (corners === 'sharp' ? by / Math.cos(halfTurn) : by);
  const isInResult = insideOf(result);
  return border.every((s) => {
    if (s.length <= tol) return true;
    if (isInResult(middleOf(s)) !== d > 0) return false;
    const beyond = s.offset(-Math.sign(d) * reach);
    if (!beyond) return true;
    const point = middleOf(beyond);
    return isInResult(point) === d < 0 || toBorder(point) < reach - tol;
  });
}

const middleOf = (s: Seg) => s.at(s.length / 2);

/** The widest turn among the corners that an offset by `e` to the left pulls apart. */
function widestTurn(region: Region, e: number): number {
  const turns = region
    .flatMap(([outer, holes]) => [outer, ...holes])
    .flatMap((loop) => loop.map((s, i) => turn(loop.at(i - 1)!, s)))
    .filter(([sn]) => Math.abs(sn) >= 1e-9 && sn * e < 0);
  return turns.reduce((widest, [sn, cs]) => Math.max(widest, Math.abs(Math.atan2(sn, cs))), 0);
}

/** Measures from points to the nearest of many segments. */
function distanceTo(segs: readonly Seg[]): (p: Complex) => number {
  const boxed = segs.map((s) => ({ s, box: boxOf(s) }));
  return (p) => {
    let least = Infinity;
    for (const { s, box } of boxed) {
      if (awayFrom(box, p) < least) least = Math.min(least, distance(s, p));
    }
    return least;
  };
}

const awayFrom = ([left, bottom, right, top]: Box2, { re, im }: Complex) =>
  Math.max(left - re, re - right, bottom - im, im - top);
