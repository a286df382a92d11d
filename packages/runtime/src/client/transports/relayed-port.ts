import { CodedError, isPlainRecord, randomUuid, type PlainRecord } from '@zorlen/core';
import type { RelayTarget } from '@zorlen/rpc';
import type { ForkContext, HostExitRecord } from '@zorlen/types';
import type { ExchangeAbortWord } from './runtime-transport.ts';

/** What the page's bridge script offers for kernel hosts. */
export interface RuntimeBridge {
  requestRuntimePort(requestId: string, context: ForkContext): void;
  releaseRuntimeHost(hostId: string, reason: string): void;
  exchangeAbortWord(hostId: string, current: number, next: number): void;
  /** Under these tags the bridge passes on what the main process sends. */
  readonly relayTag: { readonly runtime: string; readonly hostExit: string };
}

type HostRelease = (reason: string) => void;
type HostExitSubscription = (listener: (exit: HostExitRecord) => void) => void;

const releases = new WeakMap<MessagePort, HostRelease>();
const aborts = new WeakMap<MessagePort, ExchangeAbortWord>();
const exits = new WeakMap<MessagePort, HostExitSubscription>();

/** Asks the main process for a kernel host of the page's own. */
export function requestRuntimePort(
  bridge: RuntimeBridge,
  context: ForkContext,
  page: RelayTarget = globalThis as unknown as RelayTarget,
): Promise<MessagePort> {
  const requestId = randomUuid();
  return new Promise((resolve, reject) => {
    hearOnce(page, bridge.relayTag.runtime, { requestId }, ({ hostId, error }, [port]) => {
      if (port && typeof hostId === 'string') {
        registerHost(port, { bridge, hostId, page });
        resolve(port);
      } else {
        reject(new CodedError('RUNTIME_PORT_REFUSED', String(error)));
      }
    });
    bridge.requestRuntimePort(requestId, context);
  });
}

/** The way to let go of the port's host, for whoever asks first; nothing for a port that wasn't relayed. */
export function takeRuntimeHostRelease(port: MessagePort): HostRelease | undefined {
  return take(releases, port);
}

/** The way to stop native work of the port's host, for whoever asks first. */
export function takeRuntimeHostAbort(port: MessagePort): ExchangeAbortWord | undefined {
  return take(aborts, port);
}

/** The way to hear how the port's host ends, for whoever asks first. */
export function takeRuntimeHostExit(port: MessagePort): HostExitSubscription | undefined {
  return take(exits, port);
}

function registerHost(
  port: MessagePort,
  {
    bridge,
    hostId,
    page,
  }: { readonly bridge: RuntimeBridge; readonly hostId: string; readonly page: RelayTarget },
): void {
  // Heard from now on: the host may end before anyone subscribes.
  const exit = new Promise<HostExitRecord>((resolve) => {
    hearOnce(page, bridge.relayTag.hostExit, { hostId }, (notice) =>
      resolve(notice as unknown as HostExitRecord),
    );
  });
  releases.set(port, (reason) => bridge.releaseRuntimeHost(hostId, reason));
  aborts.set(port, (current, next) => bridge.exchangeAbortWord(hostId, current, next));
  exits.set(port, (listener) => void exit.then(listener));
}

/** Hands over the first message under the tag that carries the given members. */
function hearOnce(
  page: RelayTarget,
  tag: string,
  members: Readonly<Record<string, string>>,
  handler: (value: PlainRecord, ports: readonly MessagePort[]) => void,
): void {
  const listener = (event: Event): void => {
    const { ports } = event as MessageEvent;
    const value = relayedValue(event as MessageEvent, tag, page.origin);
    if (!value || Object.entries(members).some(([name, text]) => value[name] !== text)) return;
    page.removeEventListener('message', listener);
    handler(value, ports as unknown as readonly MessagePort[]);
  };
  page.addEventListener('message', listener);
}

/** Other windows can post here too. The bridge's messages come from this page or its own scripts. */
function relayedValue(
  { data, isTrusted, origin }: MessageEvent,
  tag: string,
  ownOrigin: string,
): PlainRecord | undefined {
  const isOwn = !isTrusted || origin === ownOrigin;
  if (!isOwn || !isPlainRecord(data) || data['tag'] !== tag) return undefined;
  return isPlainRecord(data['value']) ? data['value'] : undefined;
}

function take<Hook>(hooks: WeakMap<MessagePort, Hook>, port: MessagePort): Hook | undefined {
  const hook = hooks.get(port);
  hooks.delete(port);
  return hook;
}
