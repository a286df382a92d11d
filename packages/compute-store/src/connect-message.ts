import { isPlainRecord } from '@zorlen/core';

/** Asks the store's thread to serve a workspace on the port that comes along. */
export interface ComputeStoreConnectMessage {
  readonly type: 'qiv.compute-store.connect/v1';
  readonly workspace: string;
}

export function isConnectMessage(data: unknown): data is ComputeStoreConnectMessage {
  return (
    isPlainRecord(data) &&
    data['type'] === 'qiv.compute-store.connect/v1' &&
    typeof data['workspace'] === 'string'
  );
}
