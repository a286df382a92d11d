import { wrapMessagePortMain, type ParentPortMessage } from '@zorlen/rpc';
import { exposeComputeStoreChannel } from './channel-server.ts';
import { isConnectMessage } from './connect-message.ts';
import { createSqliteComputeEngine } from './sqlite-engine.ts';

/** Where the store's thread hears the main process. */
export interface ComputeStoreParentPort {
  on(event: 'message', handler: (message: ParentPortMessage) => void): unknown;
  off(event: 'message', handler: (message: ParentPortMessage) => void): unknown;
  start(): void;
}

/** Serves the databases of a folder to whomever the main process connects. Returns the way to stop. */
export function serveSqliteComputeStoreWorker({
  directory,
  parentPort,
  mayStore,
}: {
  readonly directory: string;
  readonly parentPort: ComputeStoreParentPort;
  /** Asked before each result is stored. Without it, all are. */
  readonly mayStore?: () => Promise<boolean>;
}): () => Promise<void> {
  const { engine, control, dispose } = createSqliteComputeEngine({ directory });
  const served = new Set<ReturnType<typeof exposeComputeStoreChannel>>();

  const connect = ({ data, ports: [port] }: ParentPortMessage): void => {
    if (!port || !isConnectMessage(data)) return;
    const { workspace } = data;
    try {
      const channel = exposeComputeStoreChannel({
        port: wrapMessagePortMain(port),
        engine,
        workspace,
        control: control({ workspace }),
        mayStore,
      });
      served.add(channel);
      channel.onClose(() => served.delete(channel));
    } catch {
      port.close(); // this tells the other end
    }
  };
  parentPort.on('message', connect);
  parentPort.start();

  return async () => {
    parentPort.off('message', connect);
    for (const channel of served) channel.dispose('store-worker-dispose');
    await dispose();
  };
}
