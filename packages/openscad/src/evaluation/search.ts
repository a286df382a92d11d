import { areEqual, charactersOf, isList, type Value } from '../values/values.ts';

/**
 * `search(what, where, count = 1, column = 0)`: the places of a value, or for each character or item of `what` its
 * places. With a count of 1 each gives the place itself, where there is one; with 0 all places.
 */
export function search(values: readonly Value[]): Value {
  const [what, where, count = 1, column = 0] = values;
  if (typeof count !== 'number' || typeof column !== 'number') return undefined;
  const items = itemsOf(where, column);
  if (items === undefined) return undefined;

  const placesOf = (wanted: Value): number[] => {
    const places: number[] = [];
    for (const [place, item] of items.entries()) {
      if (places.length === count && count > 0) break;
      if (areEqual(item, wanted)) places.push(place);
    }
    return places;
  };
  if (typeof what !== 'string' && !isList(what)) return placesOf(what);
  const all = (typeof what === 'string' ? charactersOf(what) : what).map(placesOf);
  if (count !== 1) return all;
  return typeof what === 'string' ? all.flat() : all.map((places) => places[0] ?? []);
}

/** The characters of a text, or one column of a table. */
function itemsOf(where: Value, column: number): readonly Value[] | undefined {
  if (typeof where === 'string') return charactersOf(where);
  return isList(where) ? where.map((row) => (isList(row) ? row[column] : row)) : undefined;
}
