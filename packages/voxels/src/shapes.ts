import { checkDistance, checkPoint, checkSize, type Point } from './arguments.ts';
import { Body, EVERYWHERE, grow, type Bounds } from './body.ts';
import { invalid } from './error.ts';
import { lengthOf } from './vectors.ts';

/** A box between two opposite corners. */
export function box(min: Point, max: Point): Body {
  const [a, b] = [checkPoint('box min', min), checkPoint('box max', max)];
  const half = a.map((from, axis) => checkSize(`box ${'xyz'[axis]} size`, b[axis]! - from) / 2);
  const centre = a.map((from, axis) => (from + b[axis]!) / 2);
  return new Body('box', [...centre, ...half], { min: a, max: b });
}

export function sphere(centre: Point, radius: number): Body {
  const at = checkPoint('sphere centre', centre);
  checkSize('sphere radius', radius);
  return new Body('sphere', [...at, radius], grow({ min: at, max: at }, radius));
}

/** A rod with round ends, whose centres are `from` and `to`. */
export function capsule(from: Point, to: Point, radius: number): Body {
  const [a, b] = [checkPoint('capsule from', from), checkPoint('capsule to', to)];
  checkSize('capsule radius', radius);
  const along = a.map((start, axis) => b[axis]! - start);
  const spine = around({ min: a, max: a }, { min: b, max: b });
  return new Body('capsule', [...a, ...along, radius], grow(spine, radius));
}

/** A round bar with flat ends, whose centres are `from` and `to`. */
export function cylinder(from: Point, to: Point, radius: number): Body {
  const [a, b] = [checkPoint('cylinder from', from), checkPoint('cylinder to', to)];
  checkSize('cylinder radius', radius);
  const along = a.map((start, axis) => b[axis]! - start) as unknown as Point;
  const length = checkSize('cylinder length', lengthOf(...along));
  const centre = a.map((start, axis) => start + along[axis]! / 2);
  const direction = along.map((part) => part / length);
  const spine = around({ min: a, max: a }, { min: b, max: b });
  return new Body('cylinder', [...centre, ...direction, length / 2, radius], grow(spine, radius));
}

export function union(...bodies: readonly Body[]): Body {
  return checkBodies('union', bodies).reduce(
    (a, b) => new Body('nearest', [], around(a.bounds, b.bounds), [a, b]),
  );
}

export function intersect(...bodies: readonly Body[]): Body {
  return checkBodies('intersect', bodies).reduce(
    (a, b) => new Body('farthest', [], common(a.bounds, b.bounds), [a, b]),
  );
}

/** What is left of a body when the others are cut away. */
export function subtract(body: Body, ...tools: readonly Body[]): Body {
  return checkBodies('subtract', [body, ...tools]).reduce((left, tool) => {
    const outside = new Body('inverse', [], EVERYWHERE, [tool]);
    return new Body('farthest', [], left.bounds, [left, outside]);
  });
}

/**
 * A union whose inner edges are filled; `radius` tells how far from an edge the filling begins. Where faces of two bodies
 * lie in one plane, it stands out by a quarter of the radius.
 */
export function smoothUnion(radius: number, ...bodies: readonly Body[]): Body {
  checkSize('smoothUnion radius', radius);
  const bounds = checkBodies('smoothUnion', bodies)
    .map((body) => body.bounds)
    .reduce(around);
  // The filling lowers the field by a quarter of the radius at most.
  return new Body('blend', [radius], grow(bounds, radius / 4), bodies);
}

/** Grows a body by a distance on all sides, or shrinks it by a negative one. */
export function offset(body: Body, distance: number): Body {
  checkBodies('offset', [body]);
  checkDistance('offset distance', distance);
  return new Body('offset', [distance], grow(body.bounds, distance), [body]);
}

export function checkBodies(caller: string, bodies: readonly unknown[]): readonly Body[] {
  if (bodies.length === 0) throw invalid(`${caller}() needs at least one body.`);
  const wrong = bodies.findIndex((one) => !(one instanceof Body));
  if (wrong < 0) return bodies as readonly Body[];
  throw invalid(`${caller}() takes bodies; number ${wrong + 1} is ${typeof bodies[wrong]}.`);
}

function around(a: Bounds, b: Bounds): Bounds {
  return { min: each(Math.min, a.min, b.min), max: each(Math.max, a.max, b.max) };
}

function common(a: Bounds, b: Bounds): Bounds {
  return { min: each(Math.max, a.min, b.min), max: each(Math.min, a.max, b.max) };
}

function each(choose: (a: number, b: number) => number, a: Point, b: Point): Point {
  return [choose(a[0], b[0]), choose(a[1], b[1]), choose(a[2], b[2])];
}
