/*
 * Finds where a curve comes within a tolerance of a face, as single parameters or as stretches
 * with a start and an end. Repeated halving first drops the parts of the curve that are too far
 * away, and leaves runs of sampled parameters. Each run then yields either stretches along the
 * face or single places, found from changes of sign and from least distances. Distances are
 * measured to the trimmed face, but signed heights to its whole surface, so places found by height
 * must still pass the distance test.
 */
import { boxOfCurve } from '../curves/box.ts';
import type { CurvePlace } from '../records.ts';
import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { lengthBetween } from '../curves/length.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import { normalOfSurface } from '../surfaces/evaluate.ts';
import { dot, subtract } from '../vectors.ts';
import { boxesMeet, boxOfFace } from './boxes.ts';
import type { BodyData } from './data.ts';
import { closestOnFace } from './closest-on-face.ts';

/** Where a curve comes within the tolerance of a face, in order along it: places, and stretches that run along the face. */
export function meetingsWithFace(
  curve: Curve,
  data: BodyData,
  index: number,
  tolerance: number,
): CurvePlace[] {
  if (!boxesMeet(boxOfCurve(curve), boxOfFace(data, index), tolerance)) return [];
  const face = data.faces[index]!;
  const distanceAt = (t: number) => closestOnFace(data, face, pointOn(curve, t)).distance;
  /** Changes its sign where the curve pierces the surface. */
  const heightAt = (t: number) => {
    const place = pointOn(curve, t);
    const { point, u, v } = closestOnSurface(face.surface, place);
    return dot(subtract(place, point), normalOfSurface(face.surface, u, v));
  };
  return nearStretches(curve, distanceAt, tolerance).flatMap((places): CurvePlace[] => {
    const isOn = places.map((t) => distanceAt(t) <= tolerance);
    // A single crossing can put two neighbouring samples within the tolerance. More than two are
    // taken as a curve that runs along the face.
    if (isOn.filter(Boolean).length > 2) return stretchesOn(places, isOn, distanceAt, tolerance);
    const heights = places.map(heightAt);
    const found = places.slice(1).flatMap((to, at) => {
      const from = places[at]!;
      const [before, after] = [heights[at]!, heights[at + 1]!];
      // Only the start of each pair is tested for lying exactly on the surface, so that no sample
      // is found twice. The last sample starts no pair and is looked at after the loop.
      if (before === 0) return [from];
      if (before * after < 0) return [crossingBetween(heightAt, from, to)];
      const next = heights[at + 2];
      if (next === undefined) return [];
      // Heights such as 3, 1, 2 keep their sign but dip in the middle: the curve may touch the
      // surface there without piercing it. The least distance is then sought across both
      // intervals.
      const isLeast = Math.abs(after) <= Math.min(Math.abs(before), Math.abs(next));
      return isLeast ? [leastBetween(distanceAt, from, places[at + 2]!)] : [];
    });
    if (heights.at(-1) === 0) found.push(places.at(-1)!);
    // A curve may also end on the face, or touch its rim.
    const touching = leastBetween(distanceAt, places[0]!, places.at(-1)!);
    // This drops crossings with the surface outside the face's rim, and dips that do not come near
    // enough.
    const candidates = [...found, touching].filter((t) => distanceAt(t) <= tolerance);
    return distinct(curve, candidates, tolerance).map((t) => ({ t }));
  });
}

/**
 * Up to 512 pieces, each sampled at its ends and its middle. For a curve from 0 to 1024 the
 * samples are thus 1 apart.
 */
const HALVINGS = 9;

/** Places along each stretch of the curve that the face may be met on. */
function nearStretches(
  curve: Curve,
  distanceAt: (t: number) => number,
  tolerance: number,
): number[][] {
  const stretches: number[][] = [];
  const search = (from: number, to: number, halvings: number): void => {
    const middle = (from + to) / 2;
    // Moving along the curve changes the distance to the face by no more than the length
    // travelled. With halves of length 3 and 2 and a middle 5 away, nothing comes nearer than 2.
    const reach = Math.max(lengthBetween(curve, from, middle), lengthBetween(curve, middle, to));
    // No place of the stretch lies farther from its middle than along the curve.
    if (distanceAt(middle) > reach + tolerance) return;
    if (halvings > 0) {
      search(from, middle, halvings - 1);
      search(middle, to, halvings - 1);
      return;
    }
    const last = stretches.at(-1);
    // Pieces are visited in order, and neighbours are handed the very same number for their common
    // end, so an exact comparison joins them into one run.
    if (last?.at(-1) === from) last.push(middle, to);
    else stretches.push([from, middle, to]);
  };
  search(curve.from, curve.to, HALVINGS);
  return stretches;
}

/** Stretches that lie on the face, with their ends found exactly. */
function stretchesOn(
  places: readonly number[],
  isOn: readonly boolean[],
  distanceAt: (t: number) => number,
  tolerance: number,
): CurvePlace[] {
  // Halves between a place on the face and one off it. It returns the inner side, so the end of a
  // stretch is itself within the tolerance.
  const border = (on: number, off: number) => {
    let [inside, outside] = [on, off];
    for (let round = 0; round < 50; round += 1) {
      const middle = (inside + outside) / 2;
      if (distanceAt(middle) <= tolerance) inside = middle;
      else outside = middle;
    }
    return inside;
  };
  const found: CurvePlace[] = [];
  // For off, on, on, on, off, `first` is 1, `off` is 4 and `last` is 3: the start is sought
  // between samples 0 and 1, the end between 3 and 4. A stretch that reaches the end of the run
  // has no neighbour to search towards and stops at the sample itself.
  for (let first = isOn.indexOf(true); first >= 0;) {
    const off = isOn.indexOf(false, first);
    const last = off < 0 ? isOn.length - 1 : off - 1;
    const t = first === 0 ? places[0]! : border(places[first]!, places[first - 1]!);
    const end = off < 0 ? places[last]! : border(places[last]!, places[off]!);
    found.push({ t, end });
    first = off < 0 ? -1 : isOn.indexOf(true, off);
  }
  return found;
}

/**
 * Needs heights of opposite sign at both ends. The sign at the start is kept at `low`, so the
 * crossing stays between the two.
 */
function crossingBetween(heightAt: (t: number) => number, from: number, to: number): number {
  let [low, high] = [from, to];
  const isBelow = heightAt(from) < 0;
  for (let round = 0; round < 52; round += 1) {
    const middle = (low + high) / 2;
    if (heightAt(middle) < 0 === isBelow) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}

/**
 * With this ratio one of the two inner places can be used again each round. Between 0 and 1 they
 * are 0.382 and 0.618; if the first is nearer, the interval ends at 0.618 and 0.382 becomes its
 * upper inner place.
 */
const GOLDEN = (Math.sqrt(5) - 1) / 2;

function leastBetween(distanceAt: (t: number) => number, from: number, to: number): number {
  let [low, high] = [from, to];
  let [a, b] = [high - GOLDEN * (high - low), low + GOLDEN * (high - low)];
  let [atA, atB] = [distanceAt(a), distanceAt(b)];
  for (let round = 0; round < 60; round += 1) {
    if (atA < atB) {
      [high, b, atB] = [b, a, atA];
      a = high - GOLDEN * (high - low);
      atA = distanceAt(a);
    } else {
      [low, a, atA] = [a, b, atB];
      b = low + GOLDEN * (high - low);
      atB = distanceAt(b);
    }
  }
  // The rounds never measure the ends themselves, though a curve that stops on the face has its
  // least distance there.
  return [from, (low + high) / 2, to].reduce((best, t) =>
    distanceAt(t) < distanceAt(best) ? t : best,
  );
}

/**
 * Merges places found more than once. Each is measured from the last one kept: with a tolerance of
 * 0.01, places at lengths 0, 0.015 and 0.03 leave the first and the third.
 */
function distinct(curve: Curve, places: readonly number[], tolerance: number): number[] {
  const kept: number[] = [];
  for (const t of places.toSorted((a, b) => a - b)) {
    const last = kept.at(-1);
    if (last === undefined || lengthBetween(curve, last, t) > 2 * tolerance) kept.push(t);
  }
  return kept;
}
