export { startPlainWorker } from './plain-workers.ts';
