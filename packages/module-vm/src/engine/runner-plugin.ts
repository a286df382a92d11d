// Each change of a parameter runs the model again, and Node.js never frees a module. So a bundle is a script that gives a
// function, which runs the model from the start and gives its exports.

import { modelGlobalExpressions } from '@zorlen/runtime/bundling';
import type { Location, Plugin } from 'esbuild';
import { entryName } from './source-plugin.ts';

/** What stands for `import.meta`, which only modules have. Models may well use a plainer name themselves. */
export const metaName = '__importMeta';

const modelGlobals = Array.from(modelGlobalExpressions, (definition) => definition.join('='));

/** What models find in place of globals is in a scope around theirs, where they may take its names and assign to it. */
export const runnerStart = `(process=>{let ${modelGlobals.join()};return async(${metaName})=>{"use strict";let modelExports;`;
export const runnerEnd = 'return modelExports}})';

/** The entry of each bundle, and the namespace that holds it. */
export const runnerName = 'runner';

/** Whether a fault is in the runner, such as that of a model that isn't there: only the runner imports it. */
export function isInRunner({ file }: Location): boolean {
  return file.startsWith(`${runnerName}:`);
}

/** Puts the model between start and end. */
export const runnerPlugin: Plugin = {
  name: 'runner',
  setup(build) {
    build.onResolve({ filter: new RegExp(`^${runnerName}$`) }, ({ kind, path }) =>
      kind === 'entry-point' ? { path, namespace: runnerName } : undefined,
    );
    build.onLoad({ filter: /.*/, namespace: runnerName }, () => ({
      contents: `import * as model from '${entryName}'; modelExports = model;`,
    }));
  },
};
