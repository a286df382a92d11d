import { exploreShapes, isSound, type OpenCascadeInstance } from '@zorlen/opencascade';
import type { AnyShape, Shape3D } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

type TopoDS_Shape = AnyShape['wrapped'];

interface EdgeChange {
  readonly verb: 'fillet' | 'chamfer';
  readonly solid: Shape3D;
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
  const { solid, sizes, attempt } = change;
  const largest = Math.max(...sizes);
  const isSized = largest > 0 && largest < Infinity;
  let answer: () => TopoDS_Shape;
  try {
    const result = attempt(1);
    if (
      isWhole(oc, result, solid.wrapped) &&
      (isSound(oc, result) || !isSound(oc, solid.wrapped)) // files can bring faults that stay
    ) {
      return result;
    }
    answer = () => {
      // OpenCascade may never end to mesh a broken letter. Of other results, the picture warns.
      if (hasCurvedWalls(solid)) throw new Error(describeMisfit(change));
      return result;
    };
  } catch (error) {
    answer = () => {
      throw isSized && hasCurvedWalls(solid) ? new Error(describeMisfit(change)) : error;
    };
  }
  if (!isSized) return answer();

  const changeBelow = (size: number): TopoDS_Shape | undefined => {
    try {
      const result = attempt((size - Math.min(STRIP_MILLIMETRES, size / 1000)) / largest);
      return isWhole(oc, result, solid.wrapped) && isSound(oc, result) ? result : undefined;
    } catch {
      return undefined;
    }
  };
  const slightlySmaller = changeBelow(largest);
  if (slightlySmaller) return slightlySmaller;
  const fitting = findFittingSize(largest, (size) => changeBelow(size) !== undefined);
  if (!fitting) return answer(); // something else is wrong
  throw new Error(describeMisfit(change, fitting));
}

/** Whether it has walls above curves that are no circles, as letters do. */
const hasCurvedWalls = ({ faces }: Shape3D) =>
  faces.some(({ geomType }) => geomType === 'EXTRUSION_SURFACE');

function describeMisfit({ verb, solid, sizes }: EdgeChange, fitting?: FittingSize): string {
  const largest = Math.max(...sizes);
  const told = Number(largest.toPrecision(6));
  const isOne = sizes.every((size) => size === largest);
  const misfit = isOne
    ? `A ${verb} of ${told} mm doesn't fit at these edges.`
    : `The ${verb}s of up to ${told} mm don't fit at these edges.`;
  if (!fitting) return `${misfit} Try a smaller size.`;
  const hint = isOne
    ? `One of ${fitting.size} mm does.`
    : `They do with up to ${fitting.size} mm, and the others smaller alike.`;
  const isLargest = fitting.isLargest && !hasCurvedWalls(solid); // at letters, single sizes in between fail
  return `${misfit} ${hint}${isLargest ? '' : ' A larger one may, too.'}`;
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

interface FittingSize {
  readonly size: number;
  /** Whether no larger one of two digits fits. Where it takes long to tell, a smaller one will do. */
  readonly isLargest: boolean;
}

function findFittingSize(
  tooLarge: number,
  fits: (size: number) => boolean,
): FittingSize | undefined {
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
    if (least > 0) {
      return { size: Number((least * step).toPrecision(2)), isLargest: beyond - least === 1 };
    }
    most = beyond * step;
  }
  return undefined;
}

const SEARCH_MILLISECONDS = 1000; // people wait for the error
