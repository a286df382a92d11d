import { isPlainRecord } from '@zorlen/core';
import type { Modeling } from './modeling.ts';

/** What the library makes a circle of when nobody says. */
export const LIBRARY_SEGMENTS = 32;

export interface SegmentedModeling {
  /** The library for model code. */
  readonly modeling: Modeling;
  /**
   * Runs model code whose circles have this many segments wherever the model leaves that open; without a count
   * the library decides. Two runs must not overlap.
   */
  withSegments<Result>(
    segments: number | undefined,
    run: () => Result | Promise<Result>,
  ): Promise<SegmentedRun<Result>>;
}

export interface SegmentedRun<Result> {
  readonly result: Result;
  /** The model left the segments of some circle open, so another count gives other shapes. */
  readonly followsDetail: boolean;
}

const circularPrimitives = [
  'arc',
  'circle',
  'cylinder',
  'cylinderElliptic',
  'ellipse',
  'ellipsoid',
  'roundedCuboid',
  'roundedCylinder',
  'roundedRectangle',
  'sphere',
];

type Primitive = (...args: unknown[]) => unknown;

/** The library takes a segment count only when a shape is made, so the count has to be there before the model. */
export function withDefaultSegments(library: Modeling): SegmentedModeling {
  let active: number | undefined;
  let followsDetail = false;

  const wrap =
    (primitive: Primitive, keys: readonly string[]): Primitive =>
    (...args) => {
      const [options = {}, ...others] = args;
      if (!isPlainRecord(options)) return primitive(...args);
      const open = keys.filter((key) => (options[key] ?? null) === null);
      if (open.length > 0) followsDetail = true;
      if (active === undefined) return primitive(...args);
      const counts = open.map((key) => [key, active]);
      return primitive({ ...options, ...Object.fromEntries(counts) }, ...others);
    };

  const primitives: Record<string, Primitive> = { ...(library.primitives as object) };
  for (const name of circularPrimitives) {
    primitives[name] = wrap(primitives[name]!, ['segments']);
  }
  primitives['torus'] = wrap(primitives['torus']!, ['innerSegments', 'outerSegments']);

  return {
    modeling: { ...library, primitives: primitives as unknown as Modeling['primitives'] },
    async withSegments(segments, run) {
      active = segments;
      followsDetail = false;
      try {
        const result = await run();
        return { result, followsDetail };
      } finally {
        active = undefined;
      }
    },
  };
}
