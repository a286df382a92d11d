import type { CurveId } from '@zorlen/nurbs-kernel';
import { _disjointBatches } from '../bodies/operands.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { insideAny, insideOdd } from '../planar/overlay.ts';
import type { Plane } from '../values/plane.ts';
import { _unionDisjoint } from './booleans.ts';
import { overlaid } from './overlaid.ts';
import { type Point2, overlappingBoxes, pointInPolygon, polygonsCross } from './polygons.ts';
import { _planarFaces } from './regions.ts';
import { Sketch } from '../bodies/sketch.ts';

/*
 * Which regions a set of closed outlines bounds. Polygons along the outlines decide it, so that the kernel is asked
 * only for faces that it can make.
 */

/** Outlines are told by their numbers. */
export type LoopPlan =
  /** The outlines lie apart or within each other, and each one parts what is inside the region from what isn't. */
  | { readonly kind: 'faces'; readonly keep: readonly number[] }
  /** The region is what an odd number of them surrounds. */
  | { readonly kind: 'xor'; readonly keep: readonly number[] }
  /** The region is all that lies within one of the outer ones, but not in the holes of that one. */
  | {
      readonly kind: 'components';
      readonly components: readonly (readonly [outer: number, holes: readonly number[]])[];
    };

/** What is inside: where outlines run around a point more often one way than the other, or an odd number of times. */
export type FillRule = 'nonzero' | 'evenodd';

/** `areas` are positive for outlines that run counterclockwise. */
export function plan(
  polygons: readonly (readonly Point2[])[],
  rule: FillRule,
  areas: readonly number[],
): LoopPlan {
  const nesting = nestingOf(polygons);
  const all = [...polygons.keys()];
  if (!nesting.crossing.some(({ size }) => size > 0)) {
    const keep =
      rule === 'evenodd' ? all : all.filter((loop) => isBorder(loop, nesting.around[loop]!, areas));
    return { kind: 'faces', keep };
  }
  const components = rule === 'nonzero' ? componentsOf(nesting, areas) : null;
  return components ? { kind: 'components', components } : { kind: 'xor', keep: all };
}

interface Nesting {
  /** For each loop those that cross or touch it. */
  readonly crossing: readonly ReadonlySet<number>[];
  /** For each loop those that it lies in. */
  readonly around: readonly ReadonlySet<number>[];
}

function nestingOf(polygons: readonly (readonly Point2[])[]): Nesting {
  const crossing = polygons.map(() => new Set<number>());
  const around = polygons.map(() => new Set<number>());
  const boxes = polygons.map(boxOf);
  const pairs = overlappingBoxes(
    boxes.map(([lo]) => lo),
    boxes.map(([, hi]) => hi),
  );
  for (const [a, b] of pairs) {
    if (polygonsCross(polygons[a]!, polygons[b]!)) {
      crossing[a]!.add(b);
      crossing[b]!.add(a);
    } else if (pointInPolygon(polygons[a]!.slice(0, 1), polygons[b]!)[0]) {
      around[a]!.add(b);
    } else if (pointInPolygon(polygons[b]!.slice(0, 1), polygons[a]!)[0]) {
      around[b]!.add(a);
    }
  }
  return { crossing, around };
}

function boxOf(polygon: readonly Point2[]): [lo: Point2, hi: Point2] {
  let [left, bottom, right, top] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of polygon) {
    left = Math.min(left, x);
    right = Math.max(right, x);
    bottom = Math.min(bottom, y);
    top = Math.max(top, y);
  }
  return [
    [left, bottom],
    [right, top],
  ];
}

/** Whether one side of a loop is inside the region and the other isn't. */
function isBorder(loop: number, around: ReadonlySet<number>, areas: readonly number[]): boolean {
  const outside = [...around].reduce((sum, other) => sum + Math.sign(areas[other]!), 0);
  return (outside === 0) !== (outside + Math.sign(areas[loop]!) === 0);
}

/**
 * Outer loops with the holes in them, or null where a hole lies in no single one. Each hole takes away one turn, so it
 * belongs to one outer loop alone, and what others put there stays.
 */
function componentsOf(
  { crossing, around }: Nesting,
  areas: readonly number[],
): [outer: number, holes: number[]][] | null {
  const meet = (a: number, b: number) =>
    crossing[a]!.has(b) || around[a]!.has(b) || around[b]!.has(a);
  const bySize = [...areas.keys()].toSorted((a, b) => Math.abs(areas[b]!) - Math.abs(areas[a]!));
  const components = new Map<number, number[]>();
  // A loop runs the way of the largest one that it meets, or it is a hole. Glyphs may mix both ways.
  const outerSign = new Map<number, number>();
  for (const loop of bySize) {
    const sign = Math.sign(areas[loop]!);
    const larger = [...outerSign.keys()].find((other) => meet(loop, other));
    outerSign.set(loop, larger === undefined ? sign : outerSign.get(larger)!);
    if (sign === outerSign.get(loop)) {
      components.set(loop, []);
      continue;
    }
    const owner = [...components].findLast(
      ([outer, holes]) => around[loop]!.has(outer) && !holes.some((hole) => meet(loop, hole)),
    );
    if (!owner) return null;
    owner[1].push(loop);
  }
  return [...components].toSorted(([a], [b]) => a - b);
}

/**
 * The region of a plan. `curvesOf` makes the kernel's curves of a loop, each time new ones, which are taken over.
 * `what` and `hint` tell of a failure.
 */
export function build(
  p: LoopPlan,
  curvesOf: (loop: number) => readonly CurveId[],
  plane: Plane,
  what: string,
  hint = 'the outlines must be planar and closed',
): Sketch {
  const facesOf = (loops: readonly number[]) => {
    const curves: CurveId[] = [];
    try {
      for (const loop of loops) curves.push(...curvesOf(loop));
    } catch (error) {
      for (const curve of curves) ext.delete_curve(curve);
      throw error;
    }
    return Sketch._wrap(_planarFaces(curves, plane, what, hint), { plane });
  };
  return scope(() => {
    if (p.kind === 'components') {
      const [first, ...others] = p.components.map(([outer, holes]) => facesOf([outer, ...holes]));
      if (first && others.length === 0) return first;
      if (first) return overlaid([first, ...others], insideAny, what) ?? first.fuse(others);
    } else if (p.keep.length > 0) {
      const apart = () =>
        oddlyCovered(
          p.keep.map((loop) => facesOf([loop])),
          plane,
          what,
        );
      if (p.kind === 'xor') return apart();
      try {
        return facesOf(p.keep);
      } catch (error) {
        if (_isCrash(error) || !(error instanceof KernelError)) throw _crashOf(error);
        if (p.keep.length === 1) throw error;
        return apart();
      }
    }
    throw new ModelingError(`${what}: nothing to draw (the outlines enclose no area)`);
  });
}

/** What an odd number of regions covers. Those that lie apart go through one Boolean together, if any is needed. */
function oddlyCovered(sketches: readonly Sketch[], plane: Plane, what: string): Sketch {
  return (
    overlaid(sketches, insideOdd, what) ??
    xorOf(_disjointBatches(sketches).map((batch) => _unionDisjoint(batch, plane, what)))
  );
}

/** Combines the sketches in halves, so that few of the Booleans have to do with many pieces. */
function xorOf(sketches: readonly Sketch[]): Sketch {
  if (sketches.length === 1) return sketches[0]!;
  const middle = Math.ceil(sketches.length / 2);
  return xorOf(sketches.slice(0, middle)).xor(xorOf(sketches.slice(middle)));
}
