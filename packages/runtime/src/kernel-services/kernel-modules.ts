import type { KernelRuntime } from '../contracts/kernel-runtime.ts';
import { createKernelModuleShim } from './kernel-module-shim.ts';
import { publishExports, registryExpressionOf } from './module-registry.ts';

export interface KernelModule {
  /** What model code imports. */
  readonly name: string;
  /** A record, or a function with members. */
  readonly exports: object;
  /** Publishes only this member of the exports. */
  readonly exportPath?: string;
  /** The library's package, whose version wins over `version`. */
  readonly package?: KernelPackage;
  readonly version?: string;
  /** The name under which code without imports finds the library. */
  readonly globalName?: string;
  /** Members that code without imports finds by their own names. */
  readonly globalMembers?: readonly string[];
  readonly exportPrefix?: string;
  /** Members that change while model code runs, by the names of the functions that change them and return nothing. */
  readonly settings?: Readonly<Record<string, string>>;
}

/** What a kernel tells of its library's "package.json". */
export interface KernelPackage {
  readonly name: string;
  readonly version: string;
}

/** Lets the model code of this runtime import a library that the kernel has loaded. */
export function registerKernelModule(
  runtime: { readonly bundler: Pick<KernelRuntime['bundler'], 'registryScope' | 'registerModule'> },
  module: KernelModule,
): void {
  const {
    name,
    package: kernelPackage,
    globalName,
    globalMembers,
    exportPrefix,
    settings,
  } = module;
  const { bundler } = runtime;
  const exports = selectExports(module);
  publishExports(bundler.registryScope, name, exports);

  const registryExpression = registryExpressionOf(bundler.registryScope, name);
  const version = kernelPackage?.version ?? module.version;
  bundler.registerModule(name, {
    code: createKernelModuleShim({
      moduleExpression: registryExpression,
      exports,
      exportPrefix,
      settings,
    }),
    registryExpression,
    ...(globalName !== undefined && { globalName }),
    ...(globalMembers && { globalMembers }),
    ...(version !== undefined && { version }),
    ...(kernelPackage && { package: toBuiltinModulePackage(name, kernelPackage) }),
  });
}

function selectExports({ name, exports, exportPath }: KernelModule): object {
  const selected: unknown =
    exportPath === undefined ? exports : (exports as Record<string, unknown>)[exportPath];
  if (typeof selected === 'function') return selected;
  if (typeof selected === 'object' && selected !== null) return selected;
  const place = exportPath === undefined ? 'export' : `export path "${exportPath}"`;
  throw new TypeError(`Kernel module "${name}" ${place} is not an object.`);
}

/**
 * What a project's lock file has to say about the library: the version, or an alias where model code
 * imports the package under another name than its own.
 */
function toBuiltinModulePackage(moduleName: string, { name, version }: KernelPackage) {
  const [importedName = moduleName] = /^(?:@[^/]*\/)?[^/]*/.exec(moduleName) ?? [];
  return {
    name: importedName,
    spec: importedName === name ? version : `npm:${name}@${version}`,
  };
}
