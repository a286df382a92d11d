import { after } from '@zorlen/core';
import {
  wrapMessagePort,
  wrapMessagePortMain,
  type ChannelPort,
  type MainMessagePort,
} from '@zorlen/rpc';
import type { RuntimeFileSystems } from '../files/runtime-file-systems.ts';
import type { BundlingTask } from './bundling-thread.ts';
import { returnBundlingThread, takeBundlingThread } from './threads.ts';

/** A thread that still bundles then hangs, over a file that some pattern can't cope with. */
const MOST_MILLISECONDS_TO_END = 5000;

/**
 * Bundles models where their files are: kernel hosts may start no bundler, and would have to ask for each file. Each host
 * has a thread to itself for that.
 */
export class ModelBundlers {
  readonly #files: Pick<RuntimeFileSystems, 'servedRoot' | 'serveChannel'>;

  constructor(files: Pick<RuntimeFileSystems, 'servedRoot' | 'serveChannel'>) {
    this.#files = files;
  }

  async serve(port: MainMessagePort, workspaceRoot: string | undefined): Promise<void> {
    const kernelHost = wrapMessagePortMain(port, { label: 'bundler' });
    const root = await this.#files.servedRoot(workspaceRoot);
    if (root === undefined) {
      kernelHost.close();
      return;
    }
    const [host, writes] = [new MessageChannel(), new MessageChannel()];
    this.#files.serveChannel(wrapMessagePort(writes.port1), root);
    const thread = takeBundlingThread();
    const task: BundlingTask = {
      workspaceRoot: root,
      kernelHost: host.port2,
      files: writes.port2,
    };
    thread.postMessage(task, [task.kernelHost, task.files] as never[]);
    connect(kernelHost, wrapMessagePort(host.port1));
    const onExit = () => kernelHost.close();
    thread.once('exit', onExit);
    kernelHost.onClose(() => {
      host.port1.close();
      const giveUp = after(MOST_MILLISECONDS_TO_END, () => void thread.terminate());
      thread.once('message', () => {
        giveUp();
        thread.off('exit', onExit);
        returnBundlingThread(thread);
      });
    });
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
