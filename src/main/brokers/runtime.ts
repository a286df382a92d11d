import { isPlainRecord, messageOf } from '@zorlen/core';
import type { Shell, ShellPort, ShellWindow } from '@zorlen/desktop-shell';
import {
  runtimeAbortChannel,
  runtimeConnectChannel,
  runtimeHostExitTag,
  runtimePortTag,
  runtimeReleaseChannel,
} from '@zorlen/types';
import type { HostExitRecord, KernelHostControlFrame } from '@zorlen/types';
import { readRuntimePortRequest } from './fork-context.ts';
import type { RuntimePortRequest } from './fork-context.ts';
import { KernelHosts } from './kernel-hosts.ts';
import type { ForkResolution, KernelHostOptions } from './kernel-hosts.ts';

export interface RuntimeMainOptions extends KernelHostOptions {
  /** Hears only the pages that may have kernel hosts. */
  readonly pages: Pick<Shell, 'on'>;
}

export interface RuntimeBroker {
  /** A kernel host for the main process or for a utility that it serves. */
  connect(input: {
    readonly purpose: 'main-process-client';
    readonly context: unknown;
  }): RuntimeConnection;
  /** Has a host ready before the first request that is resolved to this environment. */
  prepare(env: ForkResolution['env']): void;
  /** Tells every kernel host, also those to come. */
  post(frame: KernelHostControlFrame): void;
  /** Settles when all kernel hosts have ended. */
  dispose(): Promise<void>;
}

export interface RuntimeConnection {
  readonly port: ShellPort;
  /** Settles when the host has ended. */
  readonly closed: Promise<HostExitRecord>;
  /** Stops native work of the host, which hears nothing meanwhile. */
  exchangeAbortWord(current: number, next: number): void;
  dispose(): void;
}

/** Gives every page that asks a kernel host of its own, and tells it how the host ends. */
export function registerRuntimeMain({ pages, ...options }: RuntimeMainOptions): RuntimeBroker {
  const { reportError } = options;
  const hosts = new KernelHosts(options);
  const owners = new Map<string, ShellWindow>(); // by host id
  const watched = new WeakSet<ShellWindow>();
  let isDisposed = false;

  const stopListening = [
    pages.on(runtimeConnectChannel, answer),
    pages.on(runtimeReleaseChannel, (page, request) => {
      const hostId = ownHostIn(request, page);
      if (hostId !== undefined) hosts.release(hostId);
    }),
    pages.on(runtimeAbortChannel, (page, request) => {
      const hostId = ownHostIn(request, page);
      if (hostId === undefined) return;
      const { current, next } = request as Record<string, unknown>;
      if (isInt32(current) && isInt32(next)) hosts.exchangeAbortWord(hostId, current, next);
    }),
  ];

  return {
    connect({ purpose, context }) {
      refuseAfterDispose();
      if (purpose !== 'main-process-client') {
        throw new Error('registerRuntimeMain: unknown main-process connection purpose');
      }
      const { promise: closed, resolve } = Promise.withResolvers<HostExitRecord>();
      const { hostId, port } = hosts.spawn(context, (_hostId, exit) => resolve(exit));
      return {
        port,
        closed,
        exchangeAbortWord: (current, next) => hosts.exchangeAbortWord(hostId, current, next),
        dispose: () => hosts.release(hostId),
      };
    },
    prepare(env) {
      refuseAfterDispose();
      hosts.prepare(env);
    },
    post(frame) {
      refuseAfterDispose();
      hosts.post(frame);
    },
    dispose() {
      isDisposed = true;
      for (const stop of stopListening) stop();
      return hosts.releaseAll();
    },
  };

  function answer(page: ShellWindow, payload: unknown): void {
    let request: RuntimePortRequest;
    try {
      request = readRuntimePortRequest(payload);
    } catch (error) {
      reportError(error); // without an id there is nothing to answer to
      return;
    }
    const { requestId, context } = request;
    let spawned: ReturnType<KernelHosts['spawn']> | undefined;
    try {
      spawned = hosts.spawn(context, (hostId, exit) => {
        if (owners.delete(hostId)) tell(page, runtimeHostExitTag, { hostId, ...exit });
      });
      const { hostId, port } = spawned;
      page.post(runtimePortTag, { hostId, requestId }, [port]);
      owners.set(hostId, page);
      releaseWith(page);
    } catch (error) {
      if (spawned) hosts.release(spawned.hostId);
      tell(page, runtimePortTag, { error: messageOf(error), requestId });
      reportError(error);
    }
  }

  function ownHostIn(request: unknown, page: ShellWindow): string | undefined {
    const hostId = isPlainRecord(request) ? request['hostId'] : undefined;
    return typeof hostId === 'string' && owners.get(hostId) === page ? hostId : undefined;
  }

  function tell(page: ShellWindow, tag: string, value: unknown): void {
    try {
      page.post(tag, value);
    } catch (error) {
      reportError(error);
    }
  }

  /** Ends a page's hosts when it dies. After a reload the hosts see their connections close. */
  function releaseWith(page: ShellWindow): void {
    if (watched.has(page)) return;
    watched.add(page);
    const releaseHosts = () => {
      for (const [hostId, owner] of owners) {
        if (owner !== page) continue;
        owners.delete(hostId); // nobody is left to tell
        hosts.release(hostId);
      }
    };
    page.on('gone', releaseHosts).on('closed', releaseHosts);
  }

  function refuseAfterDispose(): void {
    if (isDisposed) throw new Error('registerRuntimeMain: broker is disposed');
  }
}

function isInt32(value: unknown): value is number {
  return typeof value === 'number' && (value | 0) === value;
}
