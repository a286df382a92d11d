import { Topic, type Unsubscribe } from '@zorlen/core';

/** Objects whose ownership moves to the receiver: message ports and byte buffers. */
export type TransferList = readonly object[];

/** What a channel runs on. Adapters make it of the platform's ports, tests of two ends in memory. */
export interface ChannelPort {
  postMessage(data: unknown, transfer?: TransferList): void;
  /** Whether the sender may go on reading the byte buffers that it transfers. It never changes them. */
  readonly leavesBuffers?: boolean;
  onMessage(handler: (data: unknown) => void): Unsubscribe;
  /** Present on ports that hold messages back until they are started. */
  start?(): void;
  /** Runs the handler once when the far end goes away, not when this end closes. */
  onClose(handler: () => void): Unsubscribe;
  close(): void;
}

/** Adapts the port of a page or a worker thread. */
export function wrapMessagePort(
  port: MessagePort,
  {
    label = 'MessagePort',
    copyOnly = false,
  }: {
    readonly label?: string;
    /** The sender keeps its buffers: they are copied, and only message ports are moved. */
    readonly copyOnly?: boolean;
  } = {},
): ChannelPort {
  let isClosedHere = false;
  return {
    leavesBuffers: copyOnly,
    postMessage(data, transfer = []) {
      port.postMessage(data, (copyOnly ? messagePortsOf(transfer) : transfer) as never[]);
    },
    onMessage(handler) {
      const listener = (event: Event): void => handler((event as MessageEvent).data);
      port.addEventListener('message', listener);
      return () => port.removeEventListener('message', listener);
    },
    start: () => port.start(),
    onClose(handler) {
      // Node.js tells both ends of a close, pages only the far one.
      const listener = (): void => void (isClosedHere || handler());
      port.addEventListener('close', listener, { once: true });
      return () => port.removeEventListener('close', listener);
    },
    close() {
      isClosedHere = true;
      closePort(port, label);
    },
  };
}

/** The port of the main process and its utilities, which moves ports only and copies bytes. */
export interface MainMessagePort {
  postMessage(message: unknown, ports?: readonly object[]): void;
  /** Present where byte buffers can be sent without a copy, since nobody changes them any more. */
  postSteady?(message: unknown, ports: readonly object[], steady: readonly object[]): void;
  on(event: 'message', handler: (event: { readonly data: unknown }) => void): unknown;
  on(event: 'close', handler: () => void): unknown;
  start(): void;
  close(): void;
}

/** What a process or thread hears from the one that started it. */
export interface ParentPortMessage {
  readonly data: unknown;
  readonly ports: readonly MainMessagePort[];
}

/** Adapts the port of the main process or a utility process. It starts with its first handler. */
export function wrapMessagePortMain(
  port: MainMessagePort,
  { label = 'MessagePortMain' }: { readonly label?: string } = {},
): ChannelPort {
  const messages = new Topic<unknown>({ name: label });
  const closes = new Topic<void>({ name: `${label}:close` });
  let started = false;
  let closed = false;

  port.on('close', () => {
    if (closed) return;
    closed = true;
    messages.dispose();
    closes.emit();
    closes.dispose();
  });

  return {
    leavesBuffers: true,
    postMessage(data, transfer = []) {
      if (closed) return;
      const ports = messagePortsOf(transfer);
      if (port.postSteady && transfer.length > ports.length) port.postSteady(data, ports, transfer);
      else if (ports.length > 0) port.postMessage(data, ports);
      else port.postMessage(data);
    },
    onMessage(handler) {
      const unsubscribe = messages.subscribe(handler);
      if (!started) {
        started = true;
        port.on('message', ({ data }) => messages.emit(data));
        port.start();
      }
      return unsubscribe;
    },
    onClose(handler) {
      if (!closed) return closes.subscribe(handler);
      handler();
      return () => undefined;
    },
    close() {
      if (closed) return;
      closed = true;
      messages.dispose();
      closes.dispose();
      closePort(port, label);
    },
  };
}

/** Only ports can post; they are told by that, since each kind of process has a class of its own. */
function messagePortsOf(transfer: TransferList): object[] {
  return transfer.filter((item) => 'postMessage' in item);
}

function closePort(port: { close(): void }, label: string): void {
  try {
    port.close();
  } catch (cause) {
    throw new Error(`${label} close failed`, { cause });
  }
}
