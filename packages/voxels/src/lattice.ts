import { checkSize } from './arguments.ts';
import { Body } from './body.ts';
import { EVERYWHERE } from './shapes.ts';

/**
 * The walls of a gyroid that repeats every `period` millimetres, without end: intersect it with the body that it fills.
 * No wall is thinner than `wall`; where the gyroid is flattest they are up to half as thick again.
 */
export function gyroid({ period, wall }: { period: number; wall: number }): Body {
  checkSize('gyroid period', period);
  checkSize('gyroid wall', wall);
  return new Body('gyroid', [period, wall / 2], EVERYWHERE);
}
