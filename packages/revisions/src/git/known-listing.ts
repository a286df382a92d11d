import type { GitStore } from './store.ts';

interface Listing<Row> {
  readonly state: string;
  readonly rows: Promise<readonly Row[]>;
}

/**
 * Has Git list something anew only once its state has changed, since each save asks several times. Without a state, nothing
 * tells of changes, and it is listed every time.
 */
export function createKnownListing<Row>(
  stateOf: (store: GitStore) => Promise<string | undefined>,
  list: (store: GitStore) => Promise<readonly Row[]>,
): (store: GitStore) => Promise<readonly Row[]> {
  const lastListings = new WeakMap<GitStore, Listing<Row>>();

  return async (store) => {
    const state = await stateOf(store);
    const last = lastListings.get(store);
    if (last && last.state === state) return last.rows;
    const rows = list(store);
    if (state === undefined) return rows;
    const listing = { state, rows };
    lastListings.set(store, listing);
    rows.catch(() => {
      if (lastListings.get(store) === listing) lastListings.delete(store);
    });
    return rows;
  };
}
