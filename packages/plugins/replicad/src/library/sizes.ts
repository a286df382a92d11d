import type { ReplicadLibrary } from './replicad-library.ts';

type Sized = (...args: never[]) => unknown;

const functions = [
  'drawCircle',
  'drawEllipse',
  'drawPolysides',
  'drawRectangle',
  'drawRoundedRectangle',
  'makeBaseBox',
  'makeBox',
  'makeCylinder',
  'makeEllipsoid',
  'makeSphere',
  'sketchCircle',
  'sketchRectangle',
] as const;

/**
 * Names the fault where a size is no number, such as "80 mm" of a parameter. The library says that an object has been
 * deleted, or makes a shape that is nowhere.
 */
export function refuseOtherSizes(library: ReplicadLibrary): ReplicadLibrary {
  const { _3DShape, CompoundSketch, Drawing, Shape, Sketch } = library;
  const methods = ['chamfer', 'extrude', 'fillet', 'offset', 'rotate', 'scale', 'shell'];
  const moves = ['translate', 'translateX', 'translateY', 'translateZ'];
  for (const { prototype } of [_3DShape, CompoundSketch, Drawing, Shape, Sketch]) {
    for (const name of [...methods, ...moves]) {
      const method = Object.getOwnPropertyDescriptor(prototype, name)?.value as Sized | undefined;
      if (method) Object.assign(prototype, { [name]: withNumbers(method) });
    }
  }
  return {
    ...library,
    ...Object.fromEntries(functions.map((name) => [name, withNumbers(library[name])])),
  };
}

function withNumbers(sized: Sized): Sized {
  return function (this: unknown, ...args) {
    args.forEach(refuseOther);
    return Reflect.apply(sized, this, args);
  };
}

function refuseOther(size: unknown): void {
  if (Array.isArray(size)) return size.forEach(refuseOther);
  // The library reads "80" as 80, and passes over other words, such as "Z" in place of a point.
  const isSize = typeof size === 'string' ? /^\s*[-+]?\.?\d/.test(size) : typeof size === 'number';
  if (!isSize || !isNaN(Number(size))) return;
  const told = typeof size === 'string' ? `“${size}”` : size;
  throw new Error(`A size must be a number, such as 80, but this one is ${told}.`);
}
