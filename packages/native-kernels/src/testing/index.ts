export { startPlainWorker } from './plain-workers.ts';
export { offerPlayedKernel } from './played-kernel.ts';
