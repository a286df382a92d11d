import { isPlainRecord } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import { checkAbort, registerKernelModule } from '@zorlen/runtime/kernel-services';
import { filesModule, modelingPackage } from './identity.ts';
import type { Modeling } from './modeling.ts';
import { read } from './required-files.ts';

type Namespace = Readonly<Record<string, unknown>>;

/** Offers the library to model code, as a whole and by its namespaces, and its readers of files. */
export function registerJscadModules(runtime: KernelRuntime, modeling: Modeling): void {
  const library = toModelLibrary(modeling);
  const { name } = modelingPackage;
  const register = (name: string, exports: object, globalName?: string) =>
    registerKernelModule(runtime, {
      name,
      exports,
      package: modelingPackage,
      ...(globalName !== undefined && { globalName }),
    });
  register(name, library, 'jscadModeling');
  register(`${name}/src`, library);
  for (const [path, namespace] of namespacesOf(library)) {
    if (!path.includes('/')) register(`${name}/${path}`, namespace);
    // Editors that complete an import write the path of the file.
    const [first = ''] = path.split('/');
    register(`${name}/src/${operations.includes(first) ? 'operations/' : ''}${path}`, namespace);
  }
  registerKernelModule(runtime, { name: filesModule, exports: Object.freeze({ read }) });
}

/** The namespaces whose files lie in a folder of this name. */
const operations = [
  'booleans',
  'expansions',
  'extrusions',
  'hulls',
  'minkowski',
  'modifiers',
  'transforms',
];

/**
 * The library as models get it: no call begins after the operation was stopped. All models share it, and what one put
 * into it, the next one would get.
 */
function toModelLibrary(namespace: object): Namespace {
  const library = {};
  for (const [name, member] of Object.entries(namespace) as [string, unknown][]) {
    Object.defineProperty(library, name, { enumerable: true, ...toModelMember(member) });
  }
  return Object.freeze(library);
}

function toModelMember(member: unknown): PropertyDescriptor {
  if (typeof member === 'function') return { value: stoppable(member as Call) };
  // Models add an opacity to colours that they take by name.
  if (Array.isArray(member)) return { get: () => [...member] };
  return { value: isPlainRecord(member) ? toModelLibrary(member) : member };
}

type Call = (...args: unknown[]) => unknown;

function stoppable(call: Call): Call {
  return (...args) => {
    checkAbort();
    const result = call(...args);
    // The colours that models ask for by name are the library's own, too, and frozen.
    return Array.isArray(result) && Object.isFrozen(result) ? [...result] : result;
  };
}

function namespacesOf(library: Namespace, folder = ''): (readonly [path: string, Namespace])[] {
  return Object.entries(library).flatMap(([name, member]) =>
    isPlainRecord(member)
      ? [[folder + name, member] as const, ...namespacesOf(member, `${folder}${name}/`)]
      : [],
  );
}
