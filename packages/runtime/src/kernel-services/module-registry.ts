// Where model code finds the libraries that kernels have loaded. Model code is a module of its own, so it
// reaches them through the process's global object. Workers of one process keep theirs apart by a scope in
// the key: "<scope>:<module>".

const registryName = '@zorlen/runtime/kernel-modules';
const registryKey = Symbol.for(registryName);

function registry(): Map<string, object> {
  const realm = globalThis as { [registryKey]?: Map<string, object> };
  return (realm[registryKey] ??= new Map());
}

const prefixOf = (scope: string) => (scope === '' ? '' : `${scope}:`);

export function publishExports(scope: string, moduleName: string, exports: object): void {
  registry().set(prefixOf(scope) + moduleName, exports);
}

/** Forgets what a worker published. Without a scope of its own, others may use it too. */
export function releaseKernelModuleScope(scope: string): void {
  if (scope === '') return;
  for (const key of registry().keys()) {
    if (key.startsWith(prefixOf(scope))) registry().delete(key);
  }
}

/** How an expression goes on up to the module's name, also after a bundler has printed it anew. */
const lookup = `Symbol.for(${JSON.stringify(registryName)})].get("`;
const lookupIn = (scope: string) => lookup + JSON.stringify(prefixOf(scope)).slice(1, -1);

/** The expression by which model code gets a published library. */
export function registryExpressionOf(scope: string, moduleName: string): string {
  return `globalThis[${lookupIn(scope)}${JSON.stringify(moduleName).slice(1)})`;
}

interface ModuleScope {
  readonly registryScope: string;
}

/** A bundle's code without its worker's scope: to be compared, or kept for another worker. */
export function portableKernelModuleCode(code: string, { registryScope }: ModuleScope): string {
  return code.replaceAll(lookupIn(registryScope), lookup);
}

/** Lets portable code run in this worker. */
export function bindKernelModuleCode(code: string, { registryScope }: ModuleScope): string {
  return code.replaceAll(lookup, lookupIn(registryScope));
}
