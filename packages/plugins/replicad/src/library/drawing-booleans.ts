import type { Blueprint, CompoundBlueprint, Drawing, Shape2D } from 'replicad';
import { outlinesOf } from './drawing-state.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

/** An outline, alone or with its holes. */
type Part = Blueprint | CompoundBlueprint;

const areApart = (one: Part, other: Part) => one.boundingBox.isOut(other.boundingBox);

type Bounds = Part['boundingBox']['bounds'];

const isWithin = ([start, end]: Bounds, [otherStart, otherEnd]: Bounds) =>
  start[0] > otherStart[0] &&
  start[1] > otherStart[1] &&
  end[0] < otherEnd[0] &&
  end[1] < otherEnd[1];

function covers([outer, ...holes]: readonly Blueprint[], outline: Blueprint): boolean {
  const { firstPoint } = outline;
  return outer!.isInside(firstPoint) && !holes.some((hole) => hole.isInside(firstPoint));
}

/**
 * Combines drawings of several parts or holes one by one, as far as the library is right. By itself it draws a plate
 * once for each of several notches, forgets all holes but one, and loses a plate with a hole when something beside it
 * is cut.
 */
export function combinePartByPart(library: ReplicadLibrary): void {
  const { Blueprint, Blueprints, CompoundBlueprint, Drawing } = library;
  const { cut2D, fuse2D, intersect2D } = library;
  const { offset: offsetDrawing } = Drawing.prototype;

  const partsOf = (shape: Shape2D): Part[] =>
    shape instanceof Blueprints ? shape.blueprints : shape ? [shape] : [];

  const outlinesIn = (part: Part): readonly Blueprint[] =>
    part instanceof Blueprint ? [part] : part.blueprints;

  /**
   * Projections of solids have open lines, and the outlines of holes as parts of their own. The library's own functions
   * keep these, where joining areas would swallow them.
   */
  function isProjection(shape: Shape2D): boolean {
    const parts = partsOf(shape).map((part) => ({
      outlines: outlinesIn(part),
      box: part.boundingBox.bounds,
    }));
    return parts.some(({ outlines, box }) => {
      if (!outlines.every((outline) => outline.isClosed())) return true;
      return parts.some(
        (other) => isWithin(box, other.box) && covers(other.outlines, outlines[0]!),
      );
    });
  }

  /** Where several parts leave nothing, that can still be extruded, as when no hole of a pattern lies on a plate. */
  function together(shapes: readonly Shape2D[]): Shape2D {
    const parts = shapes.flatMap(partsOf);
    return parts.length === 1 ? parts[0]! : new Blueprints(parts);
  }

  /** Joins a part with those that it meets. */
  function addPart(parts: readonly Part[], added: Part): Part[] {
    let whole = added;
    const others = parts.filter((part) => {
      if (areApart(part, whole)) return true;
      const joined = partsOf(fuse2D(whole, part));
      if (joined.length === 1) whole = joined[0]!;
      return joined.length > 1;
    });
    return [whole, ...others];
  }

  function fuse(one: Shape2D, other: Shape2D): Shape2D {
    const areSingle = !(one instanceof Blueprints || other instanceof Blueprints);
    if (areSingle || isProjection(one) || isProjection(other)) return fuse2D(one, other);
    const [added, parts] = other instanceof Blueprints ? [one, other] : [other, one];
    return new Blueprints(partsOf(added).reduce(addPart, partsOf(parts)));
  }

  function cutOutline(shape: Shape2D, tool: Blueprint): Shape2D {
    if (shape instanceof Blueprints) {
      return together(shape.blueprints.map((part) => cutOutline(part, tool)));
    }
    if (!(shape instanceof CompoundBlueprint)) return cut2D(shape, tool);
    if (areApart(shape, tool)) return shape.clone();
    const [outer, ...holes] = shape.blueprints;
    const rest = cut2D(outer!, tool);
    const isHole = partsOf(rest).some((part) => part instanceof CompoundBlueprint);
    if (!isHole) return holes.reduce(cutOutline, rest);
    const [drilled, islands] = [[outer!], [] as Blueprint[]];
    for (const [hole, ...within] of addPart(holes, tool).map(outlinesIn)) {
      drilled.push(hole!);
      islands.push(...within);
    }
    return new Blueprints([new CompoundBlueprint(drilled), ...islands]);
  }

  function cut(shape: Shape2D, tool: Shape2D): Shape2D {
    if (isProjection(tool)) return cut2D(shape, tool);
    if (tool instanceof Blueprints) return tool.blueprints.reduce(cut, shape);
    if (!tool || shape instanceof Blueprint) return cut2D(shape, tool);
    const [outer, ...holes] = outlinesIn(tool);
    const rest = cutOutline(shape, outer!);
    return holes.length > 0
      ? together([rest, ...holes.map((hole) => intersect(shape, hole))])
      : rest;
  }

  function intersect(one: Shape2D, other: Shape2D): Shape2D {
    if (one instanceof Blueprints) {
      return together(one.blueprints.map((part) => intersect(part, other)));
    }
    if (one instanceof CompoundBlueprint) {
      const [outer, ...holes] = one.blueprints;
      return holes.reduce(cutOutline, intersect(outer!, other));
    }
    return !other || other instanceof Blueprint ? intersect2D(one, other) : intersect(other, one);
  }

  function offset(shape: Shape2D, ...options: Parameters<Drawing['offset']>): Shape2D {
    if (shape instanceof Blueprints) {
      return shape.blueprints.map((part) => offset(part, ...options)).reduce(fuse, null);
    }
    if (shape instanceof CompoundBlueprint) {
      return shape.blueprints.map((outline) => offset(outline, ...options)).reduce(cut);
    }
    return outlinesOf(offsetDrawing.apply(new Drawing(shape), options));
  }

  const combineBy = (combine: (one: Shape2D, other: Shape2D) => Shape2D) =>
    function (this: Drawing, other: Drawing) {
      return new Drawing(combine(outlinesOf(this), outlinesOf(other)));
    };
  Object.assign(Drawing.prototype, {
    cut: combineBy(cut),
    fuse: combineBy(fuse),
    intersect: combineBy(intersect),
    offset(this: Drawing, ...options: Parameters<Drawing['offset']>) {
      return new Drawing(offset(outlinesOf(this), ...options));
    },
  });
}
