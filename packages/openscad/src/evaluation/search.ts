import { areEqual, charactersOf, isList, type Value } from '../values/values.ts';

/**
 * `search(what, where, count = 1, column = 0)`: the places of a value, or for each character or item of `what` its
 * places. Nothing is found in what is neither a text nor a list. With a count of 1 each gives the place itself, where there is one; with 0 all places.
 */
export function search(values: readonly Value[]): Value {
  const [what, where, count = 1, column = 0] = values;
  if (typeof count !== 'number' || typeof column !== 'number') return undefined;
  const rows = typeof where === 'string' ? charactersOf(where) : isList(where) ? where : [];

  // A row counts by its value in the column. In the first column, it also counts as a whole.
  const isFoundIn = (row: Value, wanted: Value): boolean => {
    if ((column === 0 || typeof where === 'string') && areEqual(row, wanted)) return true;
    return isList(row) && column < row.length && areEqual(row[column], wanted);
  };
  const placesOf = (wanted: Value): number[] => {
    const places: number[] = [];
    for (const [place, row] of rows.entries()) {
      if (places.length === count && count > 0) break;
      if (isFoundIn(row, wanted)) places.push(place);
    }
    return places;
  };
  if (typeof what !== 'string' && !isList(what)) return placesOf(what);
  const all = (typeof what === 'string' ? charactersOf(what) : what).map(placesOf);
  if (count !== 1) return all;
  return typeof what === 'string' ? all.flat() : all.map((places) => places[0] ?? []);
}
