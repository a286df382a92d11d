import type { IdTable, SolidEntity } from './entities.ts';
import { helpersFor } from './native-helpers.ts';
import type { OpenCascadeInstance, Shape, ShapeMaker } from './native-types.ts';
import { takeShapes, typed } from './native-values.ts';
import { ShapeIndex } from './subshapes.ts';

/** Tells what an operation has made of the faces and edges of its arguments. */
export interface ShapeHistory {
  /** The parts that a changed subshape has become; nothing for one that is gone or unchanged. */
  modified(subshape: Shape): readonly Shape[];
}

export function algoHistory(algorithm: Pick<ShapeMaker, 'Modified'>): ShapeHistory {
  return { modified: (subshape) => takeShapes(algorithm.Modified(subshape)) };
}

/** What two operations, one after the other, have made of the first one's arguments. */
export function inSuccession(first: ShapeHistory, second: ShapeHistory): ShapeHistory {
  return {
    modified(subshape) {
      const parts = first.modified(subshape);
      return (parts.length > 0 ? parts : [subshape]).flatMap((part) => second.modified(part));
    },
  };
}

/**
 * Moves ids onto the result of an operation; edges keep their direction. A split face or edge keeps its id on its
 * largest part, and an id whose subshape is gone leaves the table: later commands then fail instead of meaning
 * something else.
 */
export function remapIds<Subshape extends Shape>(
  oc: OpenCascadeInstance,
  table: IdTable<Subshape>,
  history: ShapeHistory,
  result: ShapeIndex,
): IdTable<Subshape> {
  const moved: IdTable<Subshape> = new Map();
  for (const [id, subshape] of table) {
    const image = result.has(subshape)
      ? subshape
      : largest(
          oc,
          history.modified(subshape).filter((part) => result.has(part)),
        );
    if (image) moved.set(id, typed(oc, image) as Subshape);
  }
  return moved;
}

function largest(oc: OpenCascadeInstance, parts: readonly Shape[]): Shape | undefined {
  if (parts.length < 2) return parts[0];
  const { area, length } = helpersFor(oc);
  const sizes = parts.map((part) =>
    part.ShapeType() === 'TopAbs_EDGE' ? length(part) : area(part),
  );
  return parts[sizes.indexOf(Math.max(...sizes))];
}

/** Gives a solid the shape that an operation has made of it. Its ids follow their faces and edges. */
export function rebaseSolid(
  oc: OpenCascadeInstance,
  solid: SolidEntity,
  result: Shape,
  history: ShapeHistory,
): void {
  const index = new ShapeIndex(oc, result, ['TopAbs_FACE', 'TopAbs_EDGE']);
  solid.shape = result;
  solid.faces = remapIds(oc, solid.faces, history, index);
  solid.edges = remapIds(oc, solid.edges, history, index);
}
