export { createComputeStoreChannelClient, type ComputeStoreClient } from './channel-client.ts';
export {
  computeStoreWorkspace,
  connectSqliteComputeStoreWorker,
  type ComputeStoreConnection,
  type ComputeStoreWorker,
} from './connect-worker.ts';
