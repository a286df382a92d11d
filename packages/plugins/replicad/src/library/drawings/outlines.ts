import type { Blueprint } from 'replicad';

/** An outline and the holes within it. */
export type Area = readonly [outer: Blueprint, ...holes: Blueprint[]];

export type Box = readonly (readonly [low: number, high: number])[]; // by axis

interface Facts {
  readonly isClosed: boolean;
  readonly box: Box;
}

const known = new WeakMap<Blueprint, Facts>();

/** Asks each outline once: with every further hole, a sheet of 400 holes looks at all of them. */
export function factsOf(outline: Blueprint): Facts {
  return known.getOrInsertComputed(outline, () => ({
    isClosed: outline.isClosed(),
    box: boxOf(outline),
  }));
}

export function boxOf({ boundingBox }: Pick<Blueprint, 'boundingBox'>): Box {
  const [[left, bottom], [right, top]] = boundingBox.bounds;
  return [
    [left, right],
    [bottom, top],
  ];
}

export function areBoxesApart(one: Box, other: Box): boolean {
  return one.some(([low, high], axis) => low > other[axis]![1] || high < other[axis]![0]);
}

export function areApart(one: Blueprint, other: Blueprint): boolean {
  return areBoxesApart(factsOf(one).box, factsOf(other).box);
}

/** Whether an outline lies within another one that it doesn't cross. */
export function isWithin(inner: Blueprint, outer: Blueprint): boolean {
  const { box } = factsOf(outer);
  const fits = factsOf(inner).box.every(
    ([low, high], axis) => low > box[axis]![0] && high < box[axis]![1],
  );
  if (!fits) return false;
  const [curve] = inner.curves;
  const { firstParameter: start, lastParameter: end } = curve!;
  // The library counts what a line outwards crosses, and is wrong where that leads through a corner.
  const places = [0.2, 0.5, 0.7].map((part) => curve!.value(start + part * (end - start)));
  return places.filter((place) => outer.isInside(place)).length > 1;
}

/** Gives each hole to the smallest area that it lies in. */
export function addHoles(areas: readonly Area[], holes: readonly Blueprint[]): readonly Area[] {
  if (holes.length === 0) return areas;
  if (areas.length === 1) return [[...areas[0]!, ...holes]];
  const fromSmallest = areas.toSorted(([one], [other]) => extentOf(one) - extentOf(other));
  const areaOf = (hole: Blueprint) => fromSmallest.find(([outer]) => isWithin(hole, outer));
  const held = Map.groupBy(holes, (hole) => areaOf(hole) ?? fromSmallest.at(-1)!);
  return areas.map((area) => [...area, ...(held.get(area) ?? [])]);
}

const extentOf = (outline: Blueprint) =>
  factsOf(outline).box.reduce((product, [low, high]) => product * (high - low), 1);
