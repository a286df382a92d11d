import type { Blueprint, CompoundBlueprint, Drawing, Shape2D } from 'replicad';
import { outlinesOf } from './drawing-state.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

/** An outline, alone or with its holes. */
type Part = Blueprint | CompoundBlueprint;

const areApart = (one: Part, other: Part) => one.boundingBox.isOut(other.boundingBox);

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

  function together(shapes: readonly Shape2D[]): Shape2D {
    const parts = shapes.flatMap(partsOf);
    return parts.length > 1 ? new Blueprints(parts) : (parts[0] ?? null);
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
    if (!(one instanceof Blueprints || other instanceof Blueprints)) return fuse2D(one, other);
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
