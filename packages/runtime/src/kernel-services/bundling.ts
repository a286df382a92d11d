// What bundling has to know of how models run. Its threads start with each kernel host, and load nothing else from here.

export { instanceMark, resolveSourcePath } from '../diagnostics/source-names.ts';
export { modelGlobalExpressions } from '../model-globals/model-timers.ts';
export { otherPathsOfImport } from './script-paths.ts';
