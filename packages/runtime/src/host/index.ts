// The kernel host: serves the runtime document protocol and runs the kernels. Only processes that are kernel
// hosts load it.

export type { RuntimeMemoryHandle } from '../contracts/memory-handle.ts';
export { installWorkerCrashTrap } from './channel/crash-trap.ts';
export {
  createDocumentWorkerDispatcher,
  type DispatcherOptions,
  type DocumentWorkerDispatcher,
} from './channel/dispatcher.ts';
export { createWorkerFileSystemProxy } from './channel/file-system-proxy.ts';
export { createThreadStarter } from './threads/thread-starter.ts';
