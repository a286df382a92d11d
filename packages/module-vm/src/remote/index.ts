// Bundling for a kernel host in the process that has the model's files.

export { discardBundlerEngine, initializeBundlerEngine } from '../engine/engine.ts';
export { createRemoteBundler } from './remote-bundler.ts';
export { serveBundler } from './serve-bundler.ts';
