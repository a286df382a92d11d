// Node.js never frees a module, and each change of a parameter runs the model again. So a bundle is a module that exports
// a function: it is loaded once, and what its runs make can be freed.

import type { Location, Plugin } from 'esbuild';
import { entryName } from './source-plugin.ts';

/** What a bundle exports. The function runs the model from the start and gives its exports. */
export const runnerName = 'runModel';

// Taken out of a list, the function gets no name, which would stand in the stack traces of the person's own lines.
export const runnerStart = `export const [${runnerName}]=[async()=>{let modelExports;`;
export const runnerEnd = 'return modelExports}];';

const namespace = 'runner';

/** Such as that of a model that isn't there: the runner imports it, but no file of the person's. */
export function isInRunner({ file }: Location): boolean {
  return file.startsWith(`${namespace}:`);
}

/** Puts the model between the two. */
export const runnerPlugin: Plugin = {
  name: 'runner',
  setup(build) {
    build.onResolve({ filter: new RegExp(`^${runnerName}$`) }, ({ kind, path }) =>
      kind === 'entry-point' ? { path, namespace } : undefined,
    );
    build.onLoad({ filter: /.*/, namespace }, () => ({
      contents: `import * as model from '${entryName}'; modelExports = model;`,
    }));
  },
};
