/** Opens a database of the browser's storage with one store. */
export async function openDatabase(
  name: string,
  store: string,
  options?: IDBObjectStoreParameters,
): Promise<IDBDatabase> {
  const request = indexedDB.open(name);
  // Without a version, this fires only when the database is new. The store has to be made here, as
  // the browser allows that only during an upgrade.
  request.addEventListener('upgradeneeded', () => request.result.createObjectStore(store, options));
  return settled(request);
}

export function settled<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result));
    request.addEventListener('error', () => reject(request.error));
  });
}
