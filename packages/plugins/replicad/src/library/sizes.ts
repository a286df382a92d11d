import type { ReplicadLibrary } from './replicad-library.ts';
import { warnOfModel } from './warnings.ts';

type Sized = (...args: never[]) => unknown;

/** How many sizes each needs, and how many count. */
const functions = {
  drawCircle: [1, 1],
  drawEllipse: [2, 2],
  drawPolysides: [2, 3],
  drawRectangle: [2, 3], // the third one rounds its corners
  drawRoundedRectangle: [2, 3],
  makeBaseBox: [3, 3],
  makeCylinder: [2, 2],
  makeEllipsoid: [3, 3],
  makeSphere: [1, 1],
  sketchCircle: [1, 1],
  sketchRectangle: [2, 2],
} as const;
const [rectangle, circle, polygon] = [
  ['A rectangle', 'size', 2] as const,
  ['A circle', 'radius', 1] as const,
  ['A polygon', 'radius', 1] as const,
];
/** What they draw, and how many of its sizes can't be below 0: they would fail without a reason, or draw something else. */
const unsigned = {
  drawCircle: circle,
  drawEllipse: ['An ellipse', 'radius', 2],
  drawPolysides: polygon,
  drawRectangle: rectangle,
  drawRoundedRectangle: rectangle,
  makeBaseBox: ['A box', 'length or width', 2], // with a height below 0, it hangs from its plane
  makeCylinder: ['A cylinder', 'radius', 1],
  makeEllipsoid: ['An ellipsoid', 'radius', 3],
  makeSphere: ['A sphere', 'radius', 1],
  polysidesBlueprint: polygon,
  roundedRectangleBlueprint: rectangle,
  sketchCircle: circle,
  sketchPolysides: polygon,
  sketchRectangle: rectangle,
  sketchRoundedRectangle: rectangle,
} as const;
const methods = {
  chamfer: [1, 1],
  closeWithCustomCorner: [1, 1],
  customCorner: [1, 1],
  extrude: [1, 1],
  fillet: [1, 1],
  hLine: [1, 1],
  offset: [0, 1], // it asks for its distance itself
  rotate: [1, 1],
  scale: [1, 1],
  shell: [1, 1],
  translate: [0, 3], // it stays where it is
  translateX: [1, 1],
  translateY: [1, 1],
  translateZ: [1, 1],
  vLine: [1, 1],
} as const;

/**
 * Names the fault where a size is no number, such as "80 mm" of a parameter, or is missing, as where its name is misspelt.
 * The library says that an object has been deleted, names a call inside it, or makes a shape that is nowhere.
 */
export function refuseOtherSizes(library: ReplicadLibrary): ReplicadLibrary {
  const { _3DShape, CompoundSketch, Drawing, Shape, Sketch } = library;
  const { BaseSketcher2d, BlueprintSketcher, DrawingPen, FaceSketcher } = library;
  const pens = [BaseSketcher2d, BlueprintSketcher, DrawingPen, FaceSketcher];
  for (const { prototype } of [_3DShape, CompoundSketch, Drawing, Shape, Sketch, ...pens]) {
    for (const [name, counts] of Object.entries(methods)) {
      const method = Object.getOwnPropertyDescriptor(prototype, name)?.value as Sized | undefined;
      if (method) Object.assign(prototype, { [name]: withNumbers(method, counts) });
    }
  }
  const makeBox = withNumbers(library.makeBox, [2, 2]) as typeof library.makeBox;
  const drawing: ReplicadLibrary = {
    ...library,
    ...Object.fromEntries(
      Object.entries(unsigned).map(([name, sizes]) => [
        name,
        refuseInsideOut(library[name as keyof typeof unsigned], sizes),
      ]),
    ),
  };
  return {
    ...drawing,
    ...Object.fromEntries(
      Object.entries(functions).map(([name, counts]) => [
        name,
        withNumbers(drawing[name as keyof typeof functions], counts),
      ]),
    ),
    makeBox(...corners) {
      if (corners.some((corner: unknown) => typeof corner === 'number')) {
        throw new Error('makeBox takes two corners, as in makeBox([0, 0, 0], [80, 60, 30]).');
      }
      return makeBox(...corners);
    },
  };
}

/** The inside of a box or a tube has sizes below 0 when the walls are thicker than there is room for. */
function refuseInsideOut(
  draw: Sized,
  [shape, measure, count]: (typeof unsigned)[keyof typeof unsigned],
): Sized {
  return (...args) => {
    const sizes = args.slice(0, count).map(Number);
    // 0.3 - 3 * 0.1 is 0 for people, and a little less for computers.
    if (sizes.some((size) => size < -1e-9)) {
      const told = sizes.map((size) => Number(size.toPrecision(6))).join(' × ');
      throw new Error(`${shape} can't have a ${measure} below 0, but this one is ${told} mm.`);
    }
    return draw(...args);
  };
}

function withNumbers(sized: Sized, [needed, most]: readonly [number, number]): Sized {
  return function (this: unknown, ...args) {
    if (args.length < needed || args.slice(0, needed).includes(undefined as never)) {
      throw new Error('A size is missing, or its name is misspelt.');
    }
    args.forEach(refuseOther);
    // The library passes over further ones, as of a hole with a radius of 2,5.
    const numbers = args.slice(0, Math.max(most + 1, 3)); // "map" gives a number, its place and their list
    if (args.length > most && numbers.every((size) => typeof size === 'number')) {
      const counted = most === 1 ? 'number counts' : `${most} numbers count`;
      warnOfModel(
        `Of (${numbers.join(', ')}) only the first ${counted}. Decimals have a point: 2.5.`,
      );
    }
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
