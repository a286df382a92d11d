import { exploreShapes, isSound, type OpenCascadeInstance } from '@zorlen/opencascade';
import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

type TopoDS_Shape = AnyShape['wrapped'];

interface EdgeChange {
  readonly verb: 'fillet' | 'chamfer';
  readonly solid: TopoDS_Shape;
  /** The radii and distances at all edges, in millimetres. */
  readonly sizes: readonly number[];
  /** Changes a copy of the solid by this share of each size. */
  attempt(share: number): TopoDS_Shape;
}

/**
 * Rounds or bevels edges also by exactly what fits, as for the round end of a lever. OpenCascade can't leave nothing of a
 * face, so a flat strip that nobody can measure stays there. Where the sizes are too large, this tells which would do.
 */
export function changeEdges(library: ReplicadLibrary, change: EdgeChange): TopoDS_Shape {
  const oc = library.getOC() as OpenCascadeInstance;
  const { verb, solid, sizes, attempt } = change;
  const largest = Math.max(...sizes);
  let answer: () => TopoDS_Shape;
  try {
    const result = attempt(1);
    if (isWhole(oc, result, solid)) return result;
    answer = () => result; // the picture warns of it
  } catch (error) {
    answer = () => {
      throw error;
    };
  }
  if (!(largest > 0 && largest < Infinity)) return answer();

  const changeBy = (size: number): TopoDS_Shape | undefined => {
    try {
      const result = attempt(size / largest);
      return isWhole(oc, result, solid) ? result : undefined;
    } catch {
      return undefined;
    }
  };
  const changeBelow = (size: number): TopoDS_Shape | undefined => {
    const result = changeBy(size - Math.min(STRIP_MILLIMETRES, size / 1000));
    return result && isSound(oc, result) ? result : undefined;
  };
  const slightlySmaller = changeBelow(largest);
  if (slightlySmaller) return slightlySmaller;
  const fitting = findFittingSize(largest, (size) => {
    if (!changeBelow(size)) return false;
    const exact = changeBy(size); // the model would get this one, if it is whole
    return !exact || isSound(oc, exact);
  });
  if (fitting === 0) return answer(); // something else is wrong
  const told = Number(largest.toPrecision(6));
  throw new Error(
    sizes.every((size) => size === largest)
      ? `A ${verb} of ${told} mm doesn't fit at these edges. One of ${fitting} mm does.`
      : `The ${verb}s of up to ${told} mm don't fit at these edges. They do with up to ${fitting} mm, and the others smaller alike.`,
  );
}

/** Half of what is left of a face. Where less is left, `shell` fails afterwards, whose tolerance is 0.001 mm. */
const STRIP_MILLIMETRES = 1.25e-3;

/**
 * Whether no faces are missing. Where rounds reach beyond each other, OpenCascade gives a solid for each, or one that is
 * open, and doesn't tell. It knows both without measuring.
 */
function isWhole(oc: OpenCascadeInstance, result: TopoDS_Shape, origin: TopoDS_Shape): boolean {
  const countSolids = (shape: TopoDS_Shape) =>
    Array.from(exploreShapes(oc, shape, 'TopAbs_SOLID')).length;
  const isClosed = (shape: TopoDS_Shape) =>
    exploreShapes(oc, shape, 'TopAbs_SHELL').every((shell) => oc.BRep_Tool.IsClosed(shell));
  return countSolids(result) <= countSolids(origin) && (isClosed(result) || !isClosed(origin));
}

/** The largest size that fits, to two digits, or 0. Where it takes long, a smaller one will do. */
function findFittingSize(tooLarge: number, fits: (size: number) => boolean): number {
  const end = performance.now() + SEARCH_MILLISECONDS;
  let most = tooLarge;
  for (const digits of [1, 2]) {
    const step = 10 ** (Math.floor(Math.log10(tooLarge)) - digits);
    let [least, beyond] = [0, Math.ceil(most / step)];
    while (beyond - least > 1 && performance.now() < end) {
      const middle = Math.floor((least + beyond) / 2);
      if (fits(middle * step)) least = middle;
      else beyond = middle;
    }
    if (least > 0) return Number((least * step).toPrecision(2));
    most = beyond * step;
  }
  return 0;
}

const SEARCH_MILLISECONDS = 1000; // people wait for the error
