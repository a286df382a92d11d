/**
 * A plain object with all exports of a module, also those that are set later. A module's own object, or a
 * frozen one, insists on the very values it holds, so that nothing could stand in for them.
 */
export function createLibraryFacade<Module extends object>(module: Module): Module {
  const facade = {};
  for (const name of Object.keys(module)) {
    Object.defineProperty(facade, name, {
      get: () => module[name as keyof Module],
      enumerable: true,
      configurable: true,
    });
  }
  return facade as Module;
}
