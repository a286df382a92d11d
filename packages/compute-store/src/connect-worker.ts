import { wrapMessagePortMain, type MainMessagePort } from '@zorlen/rpc';
import type { ComputeStoreControl } from '@zorlen/runtime/compute';
import { createComputeStoreChannelClient, type ComputeStoreClient } from './channel-client.ts';
import type { ComputeStoreConnectMessage } from './connect-message.ts';

/** Names the workspace of a project, which all its checkouts share. */
export function computeStoreWorkspace(projectRoot: string): string {
  return `project:${projectRoot}`;
}

export interface ComputeStoreWorker<Port extends MainMessagePort> {
  /** The main process's end of the thread's parent port. */
  readonly worker: { postMessage(message: unknown, ports: readonly Port[]): void };
  createChannel(): { readonly port1: Port; readonly port2: Port };
  readonly workspace: string;
}

/** The main process's way to one workspace. */
export interface ComputeStoreConnection<Port> {
  /** A port to the store for one more kernel host. */
  store(): Port;
  /** Clears the workspace and tells what is in it. */
  readonly control: ComputeStoreControl;
  /** The hosts keep their ports. */
  dispose(): void;
}

export function connectSqliteComputeStoreWorker<Port extends MainMessagePort>({
  worker,
  createChannel,
  workspace,
}: ComputeStoreWorker<Port>): ComputeStoreConnection<Port> {
  const store = (): Port => {
    const { port1, port2 } = createChannel();
    const message: ComputeStoreConnectMessage = { type: 'qiv.compute-store.connect/v1', workspace };
    worker.postMessage(message, [port2]);
    return port1;
  };
  let client: ComputeStoreClient | undefined;
  return {
    store,
    get control() {
      client ??= createComputeStoreChannelClient(wrapMessagePortMain(store()));
      return client.control;
    },
    dispose: () => client?.dispose(),
  };
}
