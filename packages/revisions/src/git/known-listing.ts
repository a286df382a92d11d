import type { GitStore } from './store.ts';

interface Listing<Row> {
  readonly state: string;
  readonly rows: Promise<readonly Row[]>;
}

/**
 * Has Git list something anew only once its state has changed, since each save asks several times. Without a state, nothing
 * tells of changes, and it is listed every time. Whoever needs only some of the rows can say how these are had then.
 */
export function createKnownListing<Row>(
  stateOf: (store: GitStore) => Promise<string | undefined>,
  list: (store: GitStore) => Promise<readonly Row[]>,
): (store: GitStore, listSome?: () => Promise<readonly Row[]>) => Promise<readonly Row[]> {
  const lastListings = new WeakMap<GitStore, Listing<Row>>();

  return async (store, listSome = () => list(store)) => {
    const state = await stateOf(store);
    if (state === undefined) return listSome();
    const last = lastListings.get(store);
    if (last?.state === state) return last.rows;
    const rows = list(store);
    const listing = { state, rows };
    lastListings.set(store, listing);
    rows.catch(() => {
      if (lastListings.get(store) === listing) lastListings.delete(store);
    });
    return rows;
  };
}
