import type { Blueprint, Curve2D, Drawing, Shape2D } from 'replicad';
import { outlinesOf } from '../drawing-state.ts';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { areasOf, toShape } from './areas.ts';
import { splitAtCusps } from './cusps.ts';
import { fillOutlines } from './filling.ts';
import { type Area, areBoxesApart, boxOf } from './outlines.ts';
import { drawBeside, isPoint } from './parallel-lines.ts';
import { measureOutline } from './plane-faces.ts';

type Options = Parameters<Drawing['offset']>;

/** By how much two areas of one outline may differ, in mm²: curves are only approached. */
const TOLERANCE = 1e-2;

/** In mm. */
const CRUMB_WIDTH = 1e-3;

/**
 * Lets offsets keep all that was drawn. The library itself loses letters that come close to themselves, and takes some
 * outlines for others that run the other way round.
 */
export function offsetWholeOutlines(library: ReplicadLibrary): void {
  const { Blueprint, Blueprints, CompoundBlueprint, Drawing } = library;
  const { offset: offsetByLibrary } = Drawing.prototype;

  Object.defineProperty(Blueprint.prototype, 'orientation', {
    configurable: true,
    get(this: Blueprint) {
      return measureOutline(library, this).area < 0 ? 'clockwise' : 'counterClockwise';
    },
  });
  Object.assign(Drawing.prototype, {
    offset(this: Drawing, ...options: Options) {
      // That of a misspelt parameter would leave nothing of the drawing.
      if (options[0] === undefined) throw new Error('An offset needs a distance, such as 1.5.');
      return offset(outlinesOf(this), options);
    },
  });

  function offset(shape: Shape2D, options: Options): Drawing {
    if (shape instanceof Blueprints) {
      return shape.blueprints
        .map((part) => offset(part, options))
        .reduce((all, part) => all.fuse(part), new Drawing());
    }
    if (shape instanceof CompoundBlueprint) {
      return shape.blueprints
        .map((outline) => offset(outline, options))
        .reduce((rest, hole) => rest.cut(hole));
    }
    if (!shape?.isClosed()) return offsetByLibrary.apply(new Drawing(shape), options);
    const parts = splitAtCusps(library, shape);
    const areas =
      parts.length > 1
        ? offsetParts(shape, parts, options)
        : offsetOutline(library, shape, options);
    if (areas.length === 0) return new Drawing();
    return drawByLibrary(shape, options, sizeOf(areas)) ?? new Drawing(toShape(library, areas));
  }

  /** The lines beside parts that touch would nearly run into each other, and OpenCascade may then lose the drawing. */
  function offsetParts(
    whole: Blueprint,
    parts: readonly Blueprint[],
    [distance, ...options]: Options,
  ): readonly Area[] {
    const turn = Math.sign(measureOutline(library, whole).area);
    const drawn = parts
      .map((part) => ({ part, area: measureOutline(library, part).area * turn }))
      .toSorted((one, other) => Math.abs(other.area) - Math.abs(one.area)) // holes after what they lie in
      .reduce((all, { part, area }) => {
        const moved = offsetOutline(library, part, [area > 0 ? distance : -distance, ...options]);
        return all[area > 0 ? 'fuse' : 'cut'](new Drawing(toShape(library, moved)));
      }, new Drawing());
    return areasOf(library, outlinesOf(drawn));
  }

  /** Where the library is right, its own outline has the edges that models know. */
  function drawByLibrary(shape: Blueprint, options: Options, size: number): Drawing | undefined {
    try {
      const asked = new Blueprint(
        shape.curves.map((curve) => measureOnlyNearby(curve, options[0])),
      );
      const drawn = offsetByLibrary.apply(new Drawing(asked), options);
      const areas = areasOf(library, outlinesOf(drawn));
      if (areas.flat().some(({ curves }) => curves.some(isPoint))) return undefined; // nothing could be cut out of it
      return Math.abs(size - sizeOf(areas)) < TOLERANCE ? drawn : undefined;
    } catch {
      return undefined; // it takes some curves for too short, and leaves gaps
    }
  }

  function sizeOf(areas: readonly Area[]): number {
    const sizes = areas.flatMap((area) =>
      area.map((outline, index) => {
        const size = Math.abs(measureOutline(library, outline).area);
        return index > 0 ? -size : size;
      }),
    );
    return sizes.reduce((sum, size) => sum + size, 0);
  }
}

/**
 * The library measures how far each side is from each new line, only to leave out lines that are nearer than the
 * offset's distance. OpenCascade takes most of a minute for that in a traced outline; boxes and ends tell it, too.
 */
function measureOnlyNearby(curve: Curve2D, distance: number): Curve2D {
  const reach = Math.abs(distance);
  const surroundings = boxOf(curve).map(([low, high]) => [low - reach, high + reach] as const);
  const distanceFrom = (other: Curve2D) => {
    if (areBoxesApart(surroundings, boxOf(other))) return reach;
    const fromEnds = Math.min(
      ...endsOf(other).map((end) => curve.distanceFrom(end)),
      ...endsOf(curve).map((end) => other.distanceFrom(end)),
    );
    return fromEnds < reach - 1e-6 ? fromEnds : curve.distanceFrom(other);
  };
  return Object.create(curve, { distanceFrom: { value: distanceFrom } }) as Curve2D;
}

const endsOf = ({ firstPoint, lastPoint }: Curve2D) => [firstPoint, lastPoint] as const;

/** Where a line at this distance crosses itself, only what it goes around as the outline does is left. */
function offsetOutline(
  library: ReplicadLibrary,
  outline: Blueprint,
  [distance, options]: Options,
): readonly Area[] {
  const turn = Math.sign(measureOutline(library, outline).area);
  const line = drawBeside(library, outline, distance * turn, options?.lineJoinType);
  if (!line) return [];
  const areas = fillOutlines(library, [line], (winding) => winding * turn > 0);
  // Curves are only approached, and leave crumbs where they fold.
  const isCrumb = (part: Blueprint) => {
    const { area, length } = measureOutline(library, part);
    return Math.abs(area) < CRUMB_WIDTH * length;
  };
  const whole = areas
    .filter(([outer]) => !isCrumb(outer))
    .map(([outer, ...holes]): Area => [outer, ...holes.filter((hole) => !isCrumb(hole))]);
  // What is as small as the distance may have been turned inside out. Only bevels are nearer where it wasn't.
  const isFarEnough = (side: Curve2D) => {
    const middle = side.value((side.firstParameter + side.lastParameter) / 2);
    return outline.curves.every((curve) => curve.distanceFrom(middle) > Math.abs(distance) - 1e-3);
  };
  return whole.filter(([{ curves }]) => curves.some(isFarEnough));
}
