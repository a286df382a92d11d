/*
 * Joins ports, windows, dialogs, web views and the system's functions into one `Shell`, most of
 * whose methods just pass a call on. Pages reach it through `windows.channels`, which the dialogs
 * share. The set of utilities is filled by `forkUtility` and read by `close`, which needs it to
 * know whom to end before the windows and ports go.
 */
import { join } from 'node:path';
import type { Shell, Utility } from './contract.ts';
import { createDialogs } from './dialogs/dialogs.ts';
import { MainPorts } from './ports/main-ports.ts';
import { createSystem } from './system/system.ts';
import { forkUtility } from './utilities/fork.ts';
import { WebBrowser } from './web/web-browser.ts';
import { Windows } from './windows.ts';
import type { ShellOptions } from './windows.ts';

/** The layer under the main process: utilities, pages and ports between them. */
export function openShell(options: ShellOptions): Shell {
  const ports = new MainPorts();
  const windows = new Windows(ports, options);
  const utilities = new Set<Utility>();

  const warn = options.warn ?? console.warn;

  const dialogs = createDialogs((...question) => windows.ask(...question), windows.channels);
  const webViews = new WebBrowser({
    profile: join(options.dataFolder, 'web'),
    programs: windows.browserPrograms,
    // A function, so that the origin is read when it is needed and not while the shell is still
    // opening.
    ownOrigin: () => windows.origin(),
  });
  const system = createSystem({
    copyText: (text) => windows.copyText(text),
    workAreas: () => windows.workAreas(),
    warn,
    restartEnvironment: options.restartEnvironment,
    relaunch: options.relaunch,
  });
  windows.channels.on('~open-external', (_page, url) => {
    // The page gets no reply here, so a refused or failed address shows up only as a warning.
    system.openExternal(String(url)).catch((error: Error) => warn(error.message));
  });

  return {
    createChannel: () => ports.local.createChannel(),
    forkUtility(entry, forkOptions) {
      const utility = forkUtility(ports, entry, forkOptions);
      utilities.add(utility);
      // A utility that has exited must leave the set: `close` would wait for a second 'exit' that
      // never comes.
      return utility.once('exit', () => utilities.delete(utility));
    },
    inviteWorker() {
      const { invitation, ...guest } = ports.invite();
      return { ...guest, workerData: JSON.stringify(invitation) };
    },
    servePages: (files) => windows.serve(files),
    showSplash: (splash) => windows.showSplash(splash),
    openWindow: (windowOptions) => windows.open(windowOptions),
    handle: (channel, answer) => windows.channels.handle(channel, answer),
    on: (channel, handler) => windows.channels.on(channel, handler),
    rewriteRequests: (origins, headers) => windows.rewriteRequests({ origins, headers }),
    onGraphicsGone: (handler) => windows.onGraphicsGone(handler),
    dialogs,
    system,
    webViews,
    async close() {
      // The windows wait for all of these to end, and the ports go last.
      await Promise.all([webViews.close(), ...[...utilities].map(endOf)]);
      await windows.close();
      ports.close();
    },
  };
}

function endOf(utility: Utility): Promise<void> {
  return new Promise((resolve) => {
    // Listens before it kills, so that the exit can't be missed. There is no time limit.
    utility.once('exit', () => resolve());
    utility.kill();
  });
}
