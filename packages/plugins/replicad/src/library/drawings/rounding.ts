import type { Blueprint, Curve2D, Drawing, Point2D, Shape2D } from 'replicad';
import { outlinesOf } from '../drawing-state.ts';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { warnOfModel } from '../warnings.ts';
import type { CornerMode } from './corner-cuts.ts';
import { createCorners, isSharp, type Corner } from './corners.ts';
import { parameterAt } from './parallel-lines.ts';

/** What the library declares as protected of its pens. */
interface Pen {
  readonly firstPoint: Point2D;
  pointer: Point2D;
  pendingCurves: Curve2D[];
  _nextCorner: Corner | null;
  _convertFromUV(point: Point2D): Point2D;
  _convertToUV(point: Point2D): Point2D;
  _closeSketch(): void;
  _closeWithMirror(): void;
  _customCornerLastWithFirst(radius: number | Corner, mode?: CornerMode): void;
}

/**
 * Lets drawings and pens round, bevel and relieve their corners wherever that fits, and warns where it doesn't. The
 * library draws a bulge where nothing is left of a side, fails at curves, passes over some arcs, and leaves corners
 * without a word.
 */
export function roundAllCorners(library: ReplicadLibrary): void {
  const corners = createCorners(library);
  roundDrawings(library, corners);
  roundWithPens(library, corners);
}

type Corners = ReturnType<typeof createCorners>;

function roundDrawings(
  { Blueprint, CornerFinder, Drawing }: ReplicadLibrary,
  { createCorner, divide, withoutTraces }: Corners,
): void {
  function changeOutline(
    outline: Blueprint,
    corner: Corner,
    isChosen: (before: Curve2D, after: Curve2D) => boolean,
  ): Blueprint {
    const isClosed = outline.isClosed();
    const [only, ...others] = outline.curves;
    const isDrop = isClosed && others.length === 0 && isSharp(only!, only!); // its corner needs two sides
    const [first, ...next] = isDrop ? divide(only!, parameterAt(only!, 0.5)) : outline.curves;
    const curves = [first!];
    const add = (before: Curve2D, after: Curve2D) =>
      curves.push(...(isChosen(before, after) ? corner(before, after) : [before, after]));
    for (const curve of next) add(curves.pop()!, curve);
    if (isClosed && curves.length > 1) add(curves.pop()!, curves.shift()!);
    return new Blueprint(withoutTraces(curves));
  }

  function changeOutlines(shape: Shape2D, change: (outline: Blueprint) => Blueprint): Shape2D {
    if (!shape) return null;
    if (shape instanceof Blueprint) return change(shape);
    const Class = shape.constructor as new (parts: readonly unknown[]) => NonNullable<Shape2D>;
    return new Class(shape.blueprints.map((part) => changeOutlines(part, change)));
  }

  const changeDrawing = (mode: CornerMode) =>
    function (this: Drawing, ...[radius, filter]: Parameters<Drawing['fillet']>) {
      if (radius === 0) return this.clone(); // as people mean it who set a parameter to 0
      const outlines = outlinesOf(this);
      const finder = filter?.(new CornerFinder(), outlines);
      const isChosen = (firstCurve: Curve2D, secondCurve: Curve2D) =>
        finder?.shouldKeep({ firstCurve, secondCurve, point: firstCurve.lastPoint }) ?? true;
      const misfits: Point2D[] = [];
      const onMisfit = (point: Point2D) => void misfits.push(point);
      const corner = createCorner({ radius, mode, onMisfit });
      const changed = changeOutlines(outlines, (outline) =>
        changeOutline(outline, corner, isChosen),
      );
      if (misfits.length > 0) warnOfMisfits(`${mode} of ${radius}`, misfits);
      return new Drawing(changed);
    };
  Object.assign(Drawing.prototype, {
    chamfer: changeDrawing('chamfer'),
    fillet: changeDrawing('fillet'),
  });
}

function roundWithPens(
  { BaseSketcher2d, BlueprintSketcher, DrawingPen, FaceSketcher }: ReplicadLibrary,
  { createCorner, withoutTraces }: Corners,
): void {
  const { customCorner } = BaseSketcher2d.prototype;
  const { _closeSketch, _closeWithMirror, _customCornerLastWithFirst } =
    BaseSketcher2d.prototype as unknown as Pen;

  function cornerOfPen(pen: Pen, radius: number | Corner, mode: CornerMode = 'fillet'): Corner {
    if (typeof radius === 'function') return radius;
    const { _convertFromUV: toPlace } = pen; // a face has a scale of its own
    const onMisfit = (point: Point2D) =>
      warnOfMisfits(`${mode} of ${radius}`, [toPlace.call(pen, point)]);
    return createCorner({ radius, mode, onMisfit });
  }

  Object.assign(BaseSketcher2d.prototype, {
    customCorner(this: Pen, radius: number | Corner, mode?: CornerMode) {
      return customCorner.call(this as never, cornerOfPen(this, radius, mode));
    },

    _customCornerLastWithFirst(this: Pen, radius: number | Corner, mode?: CornerMode) {
      _customCornerLastWithFirst.call(this, radius && cornerOfPen(this, radius, mode));
    },

    /** The corner that was asked for last lies on the mirror's axis. */
    _closeWithMirror(this: Pen) {
      const corner = takeNextCorner(this);
      const { firstPoint, _convertToUV: toFace } = this;
      const curves = withoutTraces(this.pendingCurves); // their mirror images would stay
      const count = curves.length;
      // The library takes the way from the start to the end for a place on the face, and mirrors at another axis.
      _closeWithMirror.call({
        firstPoint: toFace.call(this, firstPoint),
        pointer: toFace.call(this, this.pointer),
        pendingCurves: curves,
        _convertToUV: (point: Point2D) => point,
      } as Pen);
      this.pointer = firstPoint;
      this.pendingCurves = curves;
      if (corner) curves.splice(count - 1, 2, ...corner(curves[count - 1]!, curves[count]!));
    },
  });

  for (const { prototype } of [BlueprintSketcher, DrawingPen, FaceSketcher]) {
    const { close, done } = prototype as unknown as Record<
      'close' | 'done',
      (this: Pen) => unknown
    >;
    Object.assign(prototype, {
      /** The corner that was asked for last lies at the start if the pen is already there. */
      close(this: Pen) {
        _closeSketch.call(this);
        const corner = takeNextCorner(this);
        if (corner) _customCornerLastWithFirst.call(this, corner);
        return close.call(this);
      },

      done(this: Pen) {
        const drawn = this.pendingCurves;
        this.pendingCurves = withoutTraces(drawn);
        try {
          return done.call(this);
        } finally {
          this.pendingCurves = drawn; // the pen may draw on
        }
      },
    });
  }
}

function takeNextCorner(pen: Pen): Corner | null {
  const { _nextCorner: corner } = pen;
  Object.assign(pen, { _nextCorner: null });
  return corner;
}

function warnOfMisfits(change: string, corners: readonly Point2D[]): void {
  const [x, y] = corners[0]!.map((size) => Number(size.toFixed(3)));
  warnOfModel(
    corners.length === 1
      ? `A ${change} doesn't fit at the corner [${x}, ${y}], which stays sharp.`
      : `A ${change} doesn't fit at ${corners.length} corners, such as [${x}, ${y}], which stay sharp.`,
  );
}
