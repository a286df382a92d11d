import type { Modeling, Solid } from './modeling.ts';
import { groupNeighbours } from './settled-solids.ts';

/** The solids of one file. What a model makes of the list by `map` or `filter` is one, too, but not a list that it writes. */
export class FileSolids extends Array<unknown> {
  /** Models add what is to be cut out. */
  override concat(...others: unknown[]): unknown[] {
    return [...this].concat(...others);
  }
}

type Call = (...args: readonly unknown[]) => unknown;

/**
 * The library whose Booleans take the solids of a file as one thing. Its own take each as an operand: of several that lie
 * apart, `subtract(require('./kit.stl'), hole)` would give the first one alone.
 */
export function withWholeFiles(library: Modeling): Modeling {
  const { subtract, intersect } = library.booleans as unknown as Record<
    'subtract' | 'intersect',
    Call
  >;
  const booleans = {
    ...library.booleans,
    // Each by itself, since the library takes much longer for a large solid than for its parts.
    subtract: (...shapes: readonly unknown[]) => {
      const [first, ...others] = operandsOf(shapes);
      if (!(first instanceof FileSolids) || isAlone(shapes)) return subtract(...shapes);
      return joinSolids(
        library,
        [...first].map((solid) => subtract(solid, ...others)),
      );
    },
    intersect: (...shapes: readonly unknown[]) => {
      if (isAlone(shapes)) return intersect(...shapes);
      return intersect(
        ...operandsOf(shapes).map((one) =>
          one instanceof FileSolids ? joinSolids(library, one) : one,
        ),
      );
    },
  };
  const changing = ['colors', 'expansions', 'extrusions', 'modifiers', 'transforms'] as const;
  const changed = changing.map((name) => [name, keepTogether(library[name])]);
  return { ...library, ...Object.fromEntries(changed), booleans };
}

/** The functions that change each shape of a list, which is still the file's afterwards. */
function keepTogether(namespace: object): object {
  const keep =
    (change: Call): Call =>
    (...args) => {
      const result = change(...args);
      const solids = args.at(-1);
      const areSame =
        solids instanceof FileSolids && Array.isArray(result) && result.length === solids.length;
      return areSame ? FileSolids.from(result) : result;
    };
  const members = Object.entries(namespace).map(([name, member]: [string, unknown]) => [
    name,
    typeof member === 'function' ? keep(member as Call) : member,
  ]);
  return Object.fromEntries(members) as object;
}

/** Such a list has the operands, and models may have put more into it. */
function isAlone(shapes: readonly unknown[]): boolean {
  return shapes.length === 1 && shapes[0] instanceof FileSolids;
}

function operandsOf(shapes: readonly unknown[]): unknown[] {
  return shapes.flatMap((shape) =>
    Array.isArray(shape) && !(shape instanceof FileSolids) ? operandsOf(shape) : [shape],
  );
}

/** The library's own union takes long for solids that lie apart, too. */
function joinSolids(
  { booleans, geometries: { geom3 }, measurements }: Modeling,
  solids: readonly unknown[],
): unknown {
  const union = booleans.union as Call;
  if (!solids.every((solid): solid is Solid => geom3.isA(solid))) return union(...solids);
  const groups = groupNeighbours(solids, (solid) => {
    const [min, max] = measurements.measureBoundingBox(solid);
    return { min, max };
  });
  const joined = groups.map((group) => (group.length > 1 ? union(...group) : group[0]) as Solid);
  return joined.length === 1 ? joined[0] : geom3.create(joined.flatMap(geom3.toPolygons));
}
