import type { JsonValue } from '@zorlen/core';

/** Millimetres on the plate. */
export interface PlateRect {
  readonly minX: number;
  readonly minY: number;
  readonly maxX: number;
  readonly maxY: number;
}

/** The rectangle around corners such as "256x0". Gives nothing for what has no area. */
export function presetRect(points: JsonValue | undefined): PlateRect | undefined {
  if (!Array.isArray(points)) return undefined;
  const corners = points.flatMap((point) => {
    const numbers = typeof point === 'string' ? point.split('x').map(Number) : [];
    const [x = NaN, y = NaN] = numbers;
    const isCorner = numbers.length === 2 && Number.isFinite(x) && Number.isFinite(y);
    return isCorner ? [{ minX: x, minY: y, maxX: x, maxY: y }] : [];
  });
  const rect = unionRect(corners);
  return rect && rect.maxX > rect.minX && rect.maxY > rect.minY ? rect : undefined;
}

export function unionRect(rects: readonly PlateRect[]): PlateRect | undefined {
  if (rects.length === 0) return undefined;
  return {
    minX: Math.min(...rects.map(({ minX }) => minX)),
    minY: Math.min(...rects.map(({ minY }) => minY)),
    maxX: Math.max(...rects.map(({ maxX }) => maxX)),
    maxY: Math.max(...rects.map(({ maxY }) => maxY)),
  };
}

/** A gap of just the clearance is enough. */
export function overlaps(one: PlateRect, other: PlateRect, clearance: number): boolean {
  const least = clearance - 1e-6; // sums of such numbers are rounded
  return (
    one.minX - other.maxX < least &&
    other.minX - one.maxX < least &&
    one.minY - other.maxY < least &&
    other.minY - one.maxY < least
  );
}

function isWithin(inner: PlateRect, outer: PlateRect): boolean {
  return (
    inner.minX >= outer.minX &&
    inner.minY >= outer.minY &&
    inner.maxX <= outer.maxX &&
    inner.maxY <= outer.maxY
  );
}

export interface TowerSurroundings {
  readonly bed: PlateRect;
  readonly exclusions: readonly PlateRect[];
  readonly tower: PlateRect;
  /** Where the objects are now. */
  readonly arranged: PlateRect;
  /** Where the parts lie in their own files. */
  readonly footprint: PlateRect;
  readonly clearance: number;
}

/** How far the parts move to stand beside the tower, as near to where they were as they can. */
export function placeClearOfTower(
  surroundings: TowerSurroundings,
): { readonly dx: number; readonly dy: number } | undefined {
  const { bed, exclusions, tower, arranged, footprint, clearance } = surroundings;
  const width = footprint.maxX - footprint.minX;
  const depth = footprint.maxY - footprint.minY;
  const start = {
    x: (arranged.minX + arranged.maxX - width) / 2,
    y: (arranged.minY + arranged.maxY - depth) / 2,
  };
  const [place] = [
    { x: tower.maxX + clearance, y: start.y },
    { x: tower.minX - clearance - width, y: start.y },
    { x: start.x, y: tower.maxY + clearance },
    { x: start.x, y: tower.minY - clearance - depth },
  ]
    .filter(({ x, y }) => {
      const rect = { minX: x, minY: y, maxX: x + width, maxY: y + depth };
      const obstacles = [tower, ...exclusions];
      return isWithin(rect, bed) && !obstacles.some((one) => overlaps(rect, one, clearance));
    })
    .map(({ x, y }) => ({ x, y, distance: Math.hypot(x - start.x, y - start.y) }))
    .toSorted((one, other) => one.distance - other.distance);
  return place && { dx: place.x - footprint.minX, dy: place.y - footprint.minY };
}
