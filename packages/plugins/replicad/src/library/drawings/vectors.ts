/*
 * Adds, scales and compares plane vectors held as pairs of numbers; each result is a new value,
 * and the arguments stay as they are.
 */
import type { Point2D } from 'replicad';

export const plus = ([x, y]: Point2D, [otherX, otherY]: Point2D): Point2D => [
  x + otherX,
  y + otherY,
];
export const minus = ([x, y]: Point2D, [otherX, otherY]: Point2D): Point2D => [
  x - otherX,
  y - otherY,
];
export const times = ([x, y]: Point2D, factor: number): Point2D => [x * factor, y * factor];
export const dot = ([x, y]: Point2D, [otherX, otherY]: Point2D) => x * otherX + y * otherY;
/** Above zero where the other one leads to the left. */
export const cross = ([x, y]: Point2D, [otherX, otherY]: Point2D) => x * otherY - y * otherX;
export const lengthOf = ([x, y]: Point2D) => Math.hypot(x, y);
/**
 * A vector of length 0 gives NaN for both parts, since 0 / 0 is NaN.
 */
export const directionOf = ([x, y]: Point2D): Point2D => [
  x / Math.hypot(x, y),
  y / Math.hypot(x, y),
];
