import { type Complex, J } from './complex.ts';
import { areApart, boxOf, segmentIntersections, signedArea, simplify } from './crossings.ts';
import type { Loop, Region, RegionFace } from './pieces.ts';
import type { Seg } from './segments.ts';
import { joined } from './stretches.ts';
import { weldTolerance, welded } from './weld.ts';
import { insideOf } from './winding.ts';

/**
 * The region that `contains` tells of, whose outline consists of stretches of the given lines and arcs. They
 * are cut where they meet, and a stretch belongs to the outline where the region lies on one side of it alone.
 */
export function overlay(
  segs: readonly Seg[],
  contains: (p: Complex) => boolean,
  size: number,
): Region {
  const tol = 1e-9 * size;
  const aside = 1e-7 * size;
  const outline: Seg[] = [];
  for (const s of distinct(cutAtMeetings(segs, tol), tol * 10)) {
    const middle = s.at(s.length / 2);
    const ahead = s.at(s.length / 2 + aside).sub(s.at(s.length / 2 - aside));
    const left = J.mul(ahead.divs(ahead.abs())).scale(aside);
    const [isLeft, isRight] = [contains(middle.add(left)), contains(middle.sub(left))];
    if (isLeft !== isRight) outline.push(isLeft ? s : s.reversed());
  }
  const near = weldTolerance(outline);
  const loops = joined(outline, tol * 100).map((loop) =>
    simplifyLoop(welded(loop, true, near), tol * 10),
  );
  return facesOf(loops.filter((loop) => Math.abs(signedArea(loop)) > near * near));
}

const simplifyLoop = (loop: Loop, tol: number) =>
  simplify(
    loop,
    loop.map(() => ''),
    true,
    tol,
  )[0];

function cutAtMeetings(segs: readonly Seg[], tol: number): Seg[] {
  const sorted = segs
    .filter((s) => s.length > tol)
    .map((s) => ({ s, box: boxOf(s), cuts: [0, s.length] }))
    .toSorted((a, b) => a.box[0] - b.box[0]);
  for (const [i, a] of sorted.entries()) {
    for (let j = i + 1; j < sorted.length; j += 1) {
      const b = sorted[j]!;
      if (b.box[0] > a.box[2] + tol) break;
      if (areApart(a.box, b.box, tol)) continue;
      for (const point of segmentIntersections(a.s, b.s, tol)) {
        a.cuts.push(a.s.position(point));
        b.cuts.push(b.s.position(point));
      }
    }
  }
  return sorted.flatMap(({ s, cuts }) => {
    const places = cuts
      .map((place) => Math.min(Math.max(place, 0), s.length))
      .toSorted((a, b) => a - b)
      .filter((place, i, all) => i === 0 || place - all[i - 1]! > tol * 10);
    if (places.length === 2) return [s];
    return places.slice(1).map((to, i) => s.piece(places[i]!, to));
  });
}

/** Stretches in one place once, whichever way they run. */
function distinct(segs: readonly Seg[], tol: number): Seg[] {
  const kept: { readonly s: Seg; readonly middle: Complex }[] = [];
  const sorted = segs
    .map((s) => ({ s, middle: s.at(s.length / 2) }))
    .toSorted((a, b) => a.middle.re - b.middle.re);
  for (const item of sorted) {
    let isKnown = false;
    for (let i = kept.length - 1; i >= 0 && !isKnown; i -= 1) {
      const other = kept[i]!;
      if (item.middle.re - other.middle.re > tol) break;
      isKnown =
        item.middle.sub(other.middle).abs() <= tol &&
        Math.abs(item.s.length - other.s.length) <= tol;
    }
    if (!isKnown) kept.push(item);
  }
  return kept.map(({ s }) => s);
}

/** Outlines that run counterclockwise, each with those inside that run clockwise. */
function facesOf(loops: readonly Loop[]): Region {
  const areas = new Map(loops.map((loop) => [loop, signedArea(loop)]));
  const outers = loops
    .filter((loop) => areas.get(loop)! > 0)
    .toSorted((a, b) => areas.get(a)! - areas.get(b)!)
    .map((loop) => ({ loop, holes: [] as Loop[], contains: insideOf([[loop, []]]) }));
  for (const hole of loops) {
    if (areas.get(hole)! >= 0) continue;
    const place = hole[0]!.at(hole[0]!.length / 2);
    outers.find(({ contains }) => contains(place))?.holes.push(hole);
  }
  return outers.map(({ loop, holes }): RegionFace => [loop, holes]);
}

/** A test for points that lie in any of the regions. */
export function insideAny(regions: readonly Region[]): (p: Complex) => boolean {
  const tests = regions.map(insideOf);
  return (p) => tests.some((contains) => contains(p));
}

/** A test for points that lie in an odd number of the regions. */
export function insideOdd(regions: readonly Region[]): (p: Complex) => boolean {
  const tests = regions.map(insideOf);
  return (p) => tests.reduce((isOdd, contains) => isOdd !== contains(p), false);
}
