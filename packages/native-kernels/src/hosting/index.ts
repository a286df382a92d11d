export { serveNativeWorkers, type WorkerServiceOptions } from './serve-workers.ts';
