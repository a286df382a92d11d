// Node.js never frees a module, and each change of a parameter runs the model again. So a bundle is a module that exports
// a function: it is loaded once, and what its runs make can be freed.

import type { Plugin } from 'esbuild';
import { entryName } from './source-plugin.ts';

/** What a bundle exports. The function runs the model from the start and gives its exports. */
export const runnerName = 'runModel';

// An element of a list has no name, which would stand in stack traces in place of the model's own.
export const runnerStart = `export const ${runnerName}=[async()=>{let modelExports;`;
export const runnerEnd = 'return modelExports}][0];';

/** Puts the model between the two. */
export const runnerPlugin: Plugin = {
  name: 'runner',
  setup(build) {
    build.onResolve({ filter: new RegExp(`^${runnerName}$`) }, ({ kind, path }) =>
      kind === 'entry-point' ? { path, namespace: 'runner' } : undefined,
    );
    build.onLoad({ filter: /.*/, namespace: 'runner' }, () => ({
      contents: `import * as model from '${entryName}'; modelExports = model;`,
    }));
  },
};
