// Bundling for kernel hosts in the process that has the model's files.

export { discardBundlerEngine, initializeBundlerEngine } from '../engine/engine.ts';
export { serveBundler } from './serve-bundler.ts';
