/*
 * Builds a shell out of functions that play the utilities, the workers and the pages. The main
 * process and each utility or worker are separate members of one `MemoryProcesses`, so messages
 * between them pass through real ports and the registry. Windows share that registry and one set
 * of channels. Whatever would touch the desktop has a harmless default that the options can
 * replace.
 */
import type { Dialogs, Shell, System, WebViews, WindowOptions } from '../contract.ts';
import type { PageBridge } from '../page-bridge.ts';
import { PageChannels } from '../pages/page-channels.ts';
import { MemoryProcesses } from './memory-processes.ts';
import { MemoryUtility } from './memory-utility.ts';
import type { UtilityStage } from './memory-utility.ts';
import { MemoryWindow } from './memory-window.ts';

export type { MemoryWindow } from './memory-window.ts';
export type { UtilityStage } from './memory-utility.ts';

export interface MemoryShellOptions {
  /** Plays the utilities, by their entry file. Forking any other entry fails. */
  utilities?: Record<string, (stage: UtilityStage) => void>;
  /** Plays every document that a window loads. */
  page?(bridge: PageBridge): void;
  /**
   * Replaces single methods; the others keep their default answers. The same goes for `system`.
   */
  dialogs?: Partial<Dialogs>;
  system?: Partial<System>;
  /**
   * Taken as a whole, not merged with the default.
   */
  webViews?: WebViews;
}

/**
 * What a worker shares with a utility: a port to its parent and channels of its own.
 */
type WorkerStage = Pick<UtilityStage, 'parentPort' | 'createChannel'>;

export interface MemoryShell extends Shell {
  openWindow(options: WindowOptions): Promise<MemoryWindow>;
  /** Plays an invited worker thread. */
  joinAsWorker(workerData: string): WorkerStage;
}

/** A shell for tests: ports, utilities and pages keep their promises, but all in this process. */
export function createMemoryShell(options: MemoryShellOptions = {}): MemoryShell {
  const processes = new MemoryProcesses();
  const channels = new PageChannels();
  const main = processes.start();
  const utilities = new Set<MemoryUtility>();
  const windows = new Set<MemoryWindow>();
  const workers = new Map<string, WorkerStage>();

  return {
    createChannel: () => main.ports.createChannel(),
    // An unknown entry throws at once, before a process is started for it.
    forkUtility(entry, forkOptions) {
      const play = options.utilities?.[entry];
      if (!play) throw new Error(`The memory shell has no utility to play ${entry}.`);
      const { process, port, stage } = startProcess();
      const utility = new MemoryUtility(process, port);
      utilities.add(utility);
      // Starts a turn later, so the caller has the utility and can add its listeners before the
      // played code writes or exits.
      setImmediate(() => play({ ...stage, options: forkOptions, ...utility.controls }));
      return utility;
    },
    inviteWorker() {
      const { process, port, stage } = startProcess();
      // Unique because workers are never taken out of the map: the first is 'worker 0', the next
      // 'worker 1'.
      const workerData = `worker ${workers.size}`;
      workers.set(workerData, stage);
      return { port, workerData, dismiss: () => process.end() };
    },
    joinAsWorker: (workerData) => workers.get(workerData)!,
    servePages: async () => ({ origin: 'http://qiv.localhost' }),
    showSplash: async () => {},
    async openWindow(windowOptions) {
      const pages = { registry: processes.registry, channels };
      const playPage = options.page ?? (() => {});
      const window = new MemoryWindow(pages, processes, windowOptions, playPage);
      windows.add(window);
      return window;
    },
    handle: (channel, answer) => channels.handle(channel, answer),
    on: (channel, handler) => channels.on(channel, handler),
    rewriteRequests() {},
    onGraphicsGone() {},
    dialogs: {
      // Answers as if the person had cancelled. Without an explicit `cancel` that is the last
      // button, so two buttons give 1 and three give 2.
      message: async ({ buttons, cancel = buttons.length - 1 }) => cancel,
      folder: async () => undefined,
      file: async () => undefined,
      save: async () => undefined,
      ...options.dialogs,
    },
    system: {
      copyText: async () => {},
      openExternal: async () => {},
      revealFile: async () => {},
      // The caller gets a function to end the preview with, as it does from `keepAwake`.
      previewFile: () => () => {},
      printers: async () => [],
      print: async () => {},
      keepAwake: () => () => {},
      workAreas: async () => [],
      residentBytes: async () => new Map(),
      relaunch() {},
      ...options.system,
    },
    webViews: options.webViews ?? {
      open: async () => Promise.reject(new Error('There are no pages of the web here.')),
      clearData: async () => {},
    },
    // Utilities go first, then the windows one after another. Killing a utility that has already
    // ended does nothing.
    async close() {
      for (const utility of utilities) utility.kill();
      for (const window of windows) await window.close();
    },
  };

  // The channel is made in the main process, which keeps `port1`. The other end must be handed
  // over before the new process can adopt it, by its ticket, as the port to its parent.
  function startProcess() {
    const process = processes.start();
    const { port1, port2 } = main.ports.createChannel();
    const parentTicket = port2.handOver();
    const stage: WorkerStage = {
      parentPort: process.ports.adopt(parentTicket),
      createChannel: () => process.ports.createChannel(),
    };
    return { process, port: port1, stage };
  }
}
