import { after } from '@zorlen/core';
import {
  watchLiveness,
  wrapMessagePort,
  wrapMessagePortMain,
  type ChannelPort,
  type MainMessagePort,
} from '@zorlen/rpc';
import type { RuntimeFileSystems } from '../files/runtime-file-systems.ts';
import type { ProjectDecisions } from '@zorlen/types';
import type { BundlingTask, OriginQuestion } from './bundling-thread.ts';
import { isCodeAllowedFrom } from './code-origins.ts';
import { returnBundlingThread, takeBundlingThread } from './threads.ts';

/**
 * A thread that says nothing for so long hangs, over a file that some pattern can't cope with. Its kernel host then bundles by
 * itself, and hangs visibly. That takes longer and without a network, so a thread that a busy computer holds up must not count
 * as hanging.
 */
const MOST_SILENT_MILLISECONDS = 60_000;

/** A thread that still bundles then hangs likewise. */
const MOST_MILLISECONDS_TO_END = 5000;

/**
 * Bundles models where their files are: kernel hosts may start no bundler, and would have to ask for each file. Each host
 * has a thread to itself for that.
 */
export class ModelBundlers {
  readonly #files: Pick<RuntimeFileSystems, 'servedRoot' | 'serveChannel'>;

  readonly #decisionsOf: (projectRoot: string) => ProjectDecisions;

  constructor(
    files: Pick<RuntimeFileSystems, 'servedRoot' | 'serveChannel'>,
    decisionsOf: (projectRoot: string) => ProjectDecisions,
  ) {
    this.#files = files;
    this.#decisionsOf = decisionsOf;
  }

  /** The workspace root may be the folder of a run or branch. What the person allows counts for the whole project. */
  async serve(
    port: MainMessagePort,
    { workspaceRoot, projectRoot }: Readonly<Record<string, string>>,
  ): Promise<void> {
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
    const bundler = wrapMessagePort(host.port1);
    // Watched from beside it: whatever holds up this whole process holds up the watch as well.
    const liveness = watchLiveness({
      timeout: MOST_SILENT_MILLISECONDS,
      keepaliveGap: 0,
      expire: () => void thread.terminate(),
    });
    bundler.onMessage(() => liveness.heard());
    connect(kernelHost, bundler);
    const onExit = () => {
      liveness.stop();
      kernelHost.close();
    };
    let giveUp = () => {};
    const onMessage = (message: OriginQuestion | 'done') => {
      if (message !== 'done') return void this.#answer(message, projectRoot ?? root);
      giveUp();
      thread.off('exit', onExit).off('message', onMessage);
      return returnBundlingThread(thread);
    };
    thread.once('exit', onExit).on('message', onMessage);
    kernelHost.onClose(() => {
      liveness.stop();
      host.port1.close();
      giveUp = after(MOST_MILLISECONDS_TO_END, () => void thread.terminate());
    });
  }

  async #answer({ origin, answer }: OriginQuestion, projectRoot: string): Promise<void> {
    const isAllowed = Promise.try(() => isCodeAllowedFrom(origin, this.#decisionsOf(projectRoot)));
    answer.postMessage(await isAllowed.catch(() => false), []);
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
