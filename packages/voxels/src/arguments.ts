import { invalid } from './error.ts';

export type Point = readonly [x: number, y: number, z: number];

// Within these bounds no sum or product of a field can overflow, so no sample is ever NaN.
const LONGEST_MM = 1e6;
const SHORTEST_MM = 1e-4;

/** A length above 0, such as a radius. */
export function checkSize(name: string, value: unknown, unit = ' mm'): number {
  if (typeof value === 'number' && value >= SHORTEST_MM && value <= LONGEST_MM) return value;
  throw invalid(
    `${name} must be a number from ${SHORTEST_MM} to ${LONGEST_MM}${unit}; received ${told(value)}.`,
  );
}

/** A number that may be 0 or negative. */
export function checkDistance(name: string, value: unknown, unit = 'millimetres'): number {
  if (typeof value === 'number' && Math.abs(value) <= LONGEST_MM) return value;
  throw invalid(
    `${name} must be a number of ${unit} within ±${LONGEST_MM}; received ${told(value)}.`,
  );
}

export function checkPoint(name: string, value: unknown): Point {
  if (!Array.isArray(value) || value.length !== 3) {
    throw invalid(`${name} must be a point [x, y, z]; received ${told(value)}.`);
  }
  const [x, y, z] = value.map((one, axis) => checkDistance(`${name}.${'xyz'[axis]}`, one));
  return [x!, y!, z!];
}

export function told(value: unknown): string {
  if (typeof value === 'number') return String(value);
  if (Array.isArray(value)) return `a list of ${value.length}`;
  return value === null ? 'null' : typeof value;
}
