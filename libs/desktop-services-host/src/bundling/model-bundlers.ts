import { messageOf } from '@zorlen/core';
import {
  wrapMessagePort,
  wrapMessagePortMain,
  type ChannelPort,
  type MainMessagePort,
} from '@zorlen/rpc';
import type { RuntimeFileSystems } from '../files/runtime-file-systems.ts';
import type { HostLog } from '../log.ts';
import type { BundlingTask } from './bundling-thread.ts';
import { takeBundlingThread } from './spare-thread.ts';

export interface ModelBundlersOptions {
  readonly files: Pick<RuntimeFileSystems, 'servedRoot' | 'serveChannel'>;
  readonly log: HostLog;
}

/**
 * Bundles models where their files are: kernel hosts may start no bundler, and would have to ask for each file. Each host
 * has a thread for that, which ends with it.
 */
export class ModelBundlers {
  readonly #options: ModelBundlersOptions;

  constructor(options: ModelBundlersOptions) {
    this.#options = options;
  }

  async serve(port: MainMessagePort, workspaceRoot: string | undefined): Promise<void> {
    const { files, log } = this.#options;
    const kernelHost = wrapMessagePortMain(port, { label: 'bundler' });
    const root = await files.servedRoot(workspaceRoot);
    if (root === undefined) {
      kernelHost.close();
      return;
    }
    const [host, writes] = [new MessageChannel(), new MessageChannel()];
    files.serveChannel(wrapMessagePort(writes.port1), root);
    const thread = takeBundlingThread();
    const task: BundlingTask = {
      workspaceRoot: root,
      kernelHost: host.port2,
      files: writes.port2,
    };
    thread.postMessage(task, [task.kernelHost, task.files] as never[]);
    thread.on('error', (error) => log('bundler-failed', { message: messageOf(error) }, 'error'));
    thread.once('exit', () => kernelHost.close());
    kernelHost.onClose(() => void thread.terminate()); // also when it hangs
    connect(kernelHost, wrapMessagePort(host.port1));
  }
}

function connect(one: ChannelPort, other: ChannelPort): void {
  for (const [from, to] of [
    [one, other],
    [other, one],
  ] as const) {
    from.onMessage((message) => to.postMessage(message, []));
    from.start?.();
  }
}
