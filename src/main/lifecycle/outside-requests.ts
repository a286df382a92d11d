/*
 * Turns the arguments of a launch into work for the window: a link goes to sign-in or to the page,
 * and files go through a queue to the page's import. Nothing is followed until sign-in is ready,
 * and a link that comes during a quit is held until openHeldLink. In safe mode files are not
 * queued, and of the links only the sign-in callback still takes effect.
 */
import type { ShellWindow } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { hostHandOffChannel, navigateChannel } from '@zorlen/page-channels';
import { deepLinkScheme, parseDeepLink } from '../admission/deep-links.ts';
import type { DeepLink } from '../admission/deep-links.ts';
import type { OpenFileQueue } from '../admission/open-files.ts';
import type { SignIn } from '../account/sign-in.ts';
import type { MainWindow } from './main-window.ts';

export interface OutsideRequestOptions {
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly mainWindow: Pick<MainWindow, 'ensure' | 'focus'>;
  readonly openFiles: Pick<OpenFileQueue, 'enqueue' | 'hasPending'>;
  readonly signIn: Pick<SignIn, 'handleCallback' | 'ready'>;
  readonly isSafeMode: boolean;
  isQuitting(): boolean;
}

/** What a person opens with the application from outside: files, and links of its scheme. */
export interface OutsideRequests {
  /** Takes the arguments of a launch. */
  receive(args: readonly string[]): void;
  /** Opens the link that came while the application was about to end. */
  openHeldLink(): void;
}

const importRoute = '/import?desktop-open=1';

export function createOutsideRequests(options: OutsideRequestOptions): OutsideRequests {
  const { log, mainWindow, openFiles, signIn, isSafeMode, isQuitting } = options;
  let heldLink: string | undefined;

  return {
    receive(args) {
      // The first link wins and further ones are dropped. The argument is lowered but the scheme
      // is not, so deepLinkScheme has to be lower-case itself.
      const link = args.find((argument) => argument.toLowerCase().startsWith(deepLinkScheme));
      if (link !== undefined) void openDeepLink(link);
      // This comes after the link, so that a sign-in can still be completed in safe mode.
      if (isSafeMode) return;
      openFiles.enqueue(args);
      if (openFiles.hasPending()) void showOpenFileImport();
    },
    openHeldLink() {
      const link = heldLink;
      // Emptied first, so that a second call opens nothing twice. openDeepLink may hold the link
      // anew if another quit has begun.
      heldLink = undefined;
      if (link !== undefined) void openDeepLink(link);
    },
  };

  async function openDeepLink(value: string): Promise<void> {
    await signIn.ready;
    // Asked after the wait, because a quit can begin while sign-in gets ready. There is room for
    // one link, and a later one replaces it.
    if (isQuitting()) heldLink = value;
    else await follow(value).catch((error: unknown) => log.log('error', 'deep-link.failed', error));
    await mainWindow.focus().catch(() => {}); // not every browser lets us
  }

  async function follow(value: string): Promise<void> {
    const link = parseDeepLink(value);
    if (!link) {
      const target = /^qiv:\/\/([\w-]{1,32})(?![\w-])/i.exec(value)?.[1];
      log.log('warn', 'deep-link.refused', { target, length: value.length });
    } else if (link.kind === 'auth-callback') {
      await signIn.handleCallback(link);
    } else if (isSafeMode) {
      log.log('info', 'deep-link.ignored-in-safe-mode', { kind: link.kind });
    } else {
      log.log('info', 'deep-link.opened', { kind: link.kind });
      await show(link, await mainWindow.ensure());
    }
  }

  /** The page consumes the files once it is there. */
  async function showOpenFileImport(): Promise<void> {
    if (isQuitting()) return;
    try {
      const window = await mainWindow.ensure(importRoute);
      if (window.route.includes(importRoute)) return;
      await window.load(importRoute);
      await mainWindow.focus();
    } catch {
      // The files wait for the next import.
    }
  }
}

async function show(
  link: Exclude<DeepLink, { kind: 'auth-callback' }>,
  window: ShellWindow,
): Promise<void> {
  // Machine and host links are posted to the page as it stands, whereas the other kinds load a
  // route.
  if (link.kind === 'machine') {
    window.post(navigateChannel, link.route);
  } else if (link.kind === 'host') {
    const { origin, code } = link;
    window.post(hostHandOffChannel, { origin, code });
  } else {
    await window.load(link.route);
  }
}
