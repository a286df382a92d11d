import type { RegisteredModule } from '@zorlen/runtime';
import type { Plugin } from 'esbuild';

export const bannerName = 'banner:commonjs';

/** The banner is injected rather than put in front: the engine keeps apart what the model gives the same names. */
export function createBannerPlugin(modules: ReadonlyMap<string, RegisteredModule>): Plugin {
  return {
    name: 'banner',
    setup(build) {
      build.onResolve({ filter: new RegExp(`^${bannerName}$`) }, () => ({
        path: bannerName,
        namespace: 'banner',
        sideEffects: false,
      }));
      build.onLoad({ filter: /.*/, namespace: 'banner' }, () => ({
        contents: commonJsBanner(modules.values()),
      }));
    },
  };
}

/**
 * What script-style code finds without importing it: the kernels' libraries under their global names, some of their
 * members, and `exports` and `module`, which such code may assign to.
 */
export function commonJsBanner(modules: Iterable<RegisteredModule>): string {
  const libraries = new Map<string, string>();
  const define = (name: string, expression: string) =>
    libraries.set(name, `export const ${name} = ${whenUsed(expression)};`);
  for (const { globalName, globalMembers = [], registryExpression } of modules) {
    if (registryExpression === undefined) continue;
    if (globalName !== undefined) define(globalName, registryExpression);
    for (const member of globalMembers) define(member, `${registryExpression}.${member}`);
  }
  return [
    ...[...libraries.values()].toSorted(),
    `export const TextDecoder = ${whenUsed(tolerantDecoder)};`,
    'export const exports = {};',
    'export const module = { exports };\n',
  ].join('\n');
}

/** Files ending in .tsv were imported as bytes once, and models that decode these get their text. */
const tolerantDecoder = `class extends globalThis.TextDecoder {
  decode(input, options) {
    return typeof input === 'string' ? input : super.decode(input, options);
  }
}`;

/** Makes the expression a call without effects, which stays out of bundles that don't use the name. */
function whenUsed(expression: string): string {
  return `/* @__PURE__ */ (() => ${expression})()`;
}
