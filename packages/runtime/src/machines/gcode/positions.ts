export const linearAxes = ['x', 'y', 'z'] as const;
export type LinearAxis = (typeof linearAxes)[number];

/** Millimetres. */
export type Position = { readonly [axis in LinearAxis]: number };
export type Travel = {
  readonly [axis in LinearAxis]: { readonly min: number; readonly max: number };
};

export const origin: Position = { x: 0, y: 0, z: 0 };

export const positionOf = (of: (axis: LinearAxis) => number): Position => ({
  x: of('x'),
  y: of('y'),
  z: of('z'),
});

/** The position without the noise of calculating, so that a machine at rest reports nothing new. */
export const tidyPosition = (position: Position): Position =>
  positionOf((axis) => Math.round(position[axis] * 10_000) / 10_000 || 0);

/** The work zeros that a controller keeps, by the words that choose them. */
export const workOffsets = ['G54', 'G55', 'G56', 'G57', 'G58', 'G59'] as const;
export type WorkOffset = (typeof workOffsets)[number];
export const isWorkOffset = (word: string): word is WorkOffset =>
  (workOffsets as readonly string[]).includes(word);

export const MILLIMETRES_PER_INCH = 25.4;
