import { messageOf, type Unsubscribe } from '@zorlen/core';
import type { MainMessagePort } from '@zorlen/rpc';
import { TerminalConnection, type ConnectionOptions } from './connection.ts';
import type { OpenTerminalAnswer, TerminalRequest } from './open-terminal.ts';
import type { TerminalRefusal } from '@zorlen/types';

export type ShellProbe =
  | { readonly status: 'ready'; readonly shell: TerminalShell }
  | ({ readonly status: 'unavailable' } & TerminalRefusal);

/** What terminals need to know of the shell before they open it. */
export interface PreparedShell {
  /** Whether terminals can be opened, or what has to be done first. */
  probe(): Promise<ShellProbe>;
  /** Sets the sandbox up, where the system needs that, and probes again. */
  provision(): Promise<ShellProbe>;
}

export interface TerminalShell {
  openTerminal(
    request: TerminalRequest & { readonly account?: string },
  ): Promise<OpenTerminalAnswer>;
}

export interface TerminalConcernOptions {
  readonly isTrustedRoot: (root: string) => boolean;
  readonly shell?: () => Promise<ShellProbe>;
  /** Sets the sandbox up once, where the system needs that, and probes again. */
  readonly provision?: () => Promise<ShellProbe>;
  /** The account that terminals run as. */
  readonly account?: string;
  readonly log: (event: string, detail?: unknown, level?: 'info' | 'warn') => void;
  readonly times?: Partial<TerminalTimes>;
}

export interface TerminalTimes {
  /** Until a connection has to ask for its terminal. */
  readonly open: number;
  /** Until the project has to be admitted. */
  readonly admission: number;
  /** Between two tries while the shell doesn't know the project yet. */
  readonly retry: number;
  readonly accessRequest: number;
}

const usualTimes: TerminalTimes = {
  open: 30_000,
  admission: 10_000,
  retry: 100,
  accessRequest: 5 * 60_000,
};

export interface TerminalConcern {
  serve(port: MainMessagePort, context: Readonly<Record<string, string>>): void;
  /** Counts the terminals in which a program runs. */
  countBusy(): Promise<number>;
  trustedRootsChanged(): void;
  closeAll(): Promise<void>;
}

/** Serves the terminals of pages, one for each window and project. */
export function createTerminalConcern(options: TerminalConcernOptions): TerminalConcern {
  const { log, times, account, isTrustedRoot, shell, provision } = options;
  const connections = new Set<TerminalConnection>();
  const claims = new Map<string, TerminalConnection>();
  const waiting = new Set<() => void>();
  const shared: Omit<ConnectionOptions, 'port' | 'projectRoot' | 'windowId'> = {
    claims,
    isTrustedRoot,
    log,
    times: { ...usualTimes, ...times },
    probe: async () => {
      try {
        return await shell?.();
      } catch (error) {
        log('terminal.probe-failed', { message: messageOf(error) }, 'warn');
        return undefined;
      }
    },
    provision,
    account,
    onTrustedRootsChange(handler: () => void): Unsubscribe {
      waiting.add(handler);
      return () => void waiting.delete(handler);
    },
  };
  return {
    serve(port, { projectRoot, windowId }) {
      if (projectRoot === undefined || windowId === undefined) return port.close();
      const connection = new TerminalConnection({ ...shared, port, projectRoot, windowId });
      connections.add(connection);
      void connection.ended.then(() => connections.delete(connection));
    },
    async countBusy() {
      const areBusy = await Promise.all(Array.from(connections, (one) => one.isBusy()));
      return areBusy.filter(Boolean).length;
    },
    trustedRootsChanged() {
      for (const handler of waiting) handler();
    },
    async closeAll() {
      await Promise.all(Array.from(connections, (one) => one.end({ reason: 'host-stopped' })));
    },
  };
}
