// The kernel host: serves the runtime document protocol and runs the kernels. Only processes that are kernel
// hosts load it.

export { installWorkerCrashTrap } from './crash-trap.ts';
export {
  createDocumentWorkerDispatcher,
  type DispatcherOptions,
  type DocumentWorkerDispatcher,
} from './dispatcher.ts';
export { createWorkerFileSystemProxy } from './file-system-proxy.ts';
