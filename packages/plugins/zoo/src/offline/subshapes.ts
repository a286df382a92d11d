import type { IdTable } from './entities.ts';
import type { OpenCascadeInstance, Shape, ShapeKind, SubshapeOf } from './native-types.ts';
import { typed } from './native-values.ts';
import { ShapeMap } from './shape-map.ts';

type Subshape<Kind extends ShapeKind> = Kind extends keyof SubshapeOf ? SubshapeOf[Kind] : Shape;

/** The distinct subshapes of one kind, in the order in which OpenCascade explores them. */
export function subShapes<Kind extends ShapeKind>(
  oc: OpenCascadeInstance,
  shape: Shape,
  kind: Kind,
): Subshape<Kind>[] {
  const firsts = new ShapeMap<Shape, Shape>(oc);
  return exploredShapes(oc, shape, kind).filter(
    (found) => firsts.getOrInsertComputed(found, () => found) === found,
  );
}

/** Like `subShapes`, but an edge between two faces comes twice: each time as that face uses it. */
export function exploredShapes<Kind extends ShapeKind>(
  oc: OpenCascadeInstance,
  shape: Shape,
  kind: Kind,
): Subshape<Kind>[] {
  const explorer = new oc.TopExp_Explorer(shape, kind);
  const found: Subshape<Kind>[] = [];
  for (; explorer.More(); explorer.Next()) {
    found.push(typed(oc, explorer.Current()) as Subshape<Kind>);
  }
  return found;
}

/** Finds the subshapes of a shape, whichever way round they are asked for. */
export class ShapeIndex {
  readonly #shapes: ShapeMap<Shape, Shape>;

  constructor(oc: OpenCascadeInstance, shape: Shape, kinds: readonly ShapeKind[]) {
    this.#shapes = new ShapeMap(oc);
    for (const kind of kinds) {
      for (const found of exploredShapes(oc, shape, kind)) {
        this.#shapes.getOrInsertComputed(found, () => found);
      }
    }
  }

  has(subshape: Shape): boolean {
    return this.#shapes.has(subshape);
  }

  /** The subshape with the orientation that it has in the indexed shape. */
  canonical<Found extends Shape>(subshape: Found): Found | undefined {
    return this.#shapes.get(subshape) as Found | undefined;
  }
}

interface IdLookup {
  readonly ids: readonly string[];
  readonly shapes: readonly Shape[];
  readonly firstIds: ShapeMap<Shape, string>;
}

const lookups = new WeakMap<IdTable<Shape>, IdLookup>();

/** Finds the first id in a table that names a subshape. Kept until the table changes. */
export function idLookupFor(
  oc: OpenCascadeInstance,
  table: IdTable<Shape>,
): (subshape: Shape) => string | undefined {
  let lookup = lookups.get(table);
  if (!lookup || !isUpToDate(lookup, table)) {
    lookup = createLookup(oc, table);
    lookups.set(table, lookup);
  }
  const { firstIds } = lookup;
  return (subshape) => firstIds.get(subshape);
}

function createLookup(oc: OpenCascadeInstance, table: IdTable<Shape>): IdLookup {
  const firstIds = new ShapeMap<Shape, string>(oc);
  for (const [id, shape] of table) firstIds.getOrInsertComputed(shape, () => id);
  return { ids: Array.from(table.keys()), shapes: Array.from(table.values()), firstIds };
}

function isUpToDate({ ids, shapes }: IdLookup, table: IdTable<Shape>): boolean {
  let at = 0;
  for (const [id, shape] of table) {
    if (ids[at] !== id || shapes[at] !== shape) return false;
    at += 1;
  }
  return at === ids.length;
}
