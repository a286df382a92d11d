import type { Unsubscribe } from '@zorlen/core';
import { wrapMessagePortMain, type MainMessagePort, type TransferList } from '@zorlen/rpc';

/** The one shape in which file systems take ports: that of a page's. */
export interface NodeFsPort {
  postMessage(message: unknown, transfer?: TransferList): void;
  addEventListener(type: 'message' | 'close', listener: NodeFsPortListener): void;
  removeEventListener(type: 'message' | 'close', listener: NodeFsPortListener): void;
  start(): void;
  close(): void;
}

type NodeFsPortListener = (event: { readonly data: unknown }) => void;

/** Takes the ports of pages and worker threads as they are, and wraps those of the main process. */
export function toNodeFsPort(port: MessagePort | NodeFsPort | MainMessagePort): NodeFsPort {
  // Ports are told apart by what they can do. A message may look like anything.
  if ('addEventListener' in port) return port as NodeFsPort;
  const { onMessage, onClose, postMessage, close } = wrapMessagePortMain(port);
  const registered = new Map<NodeFsPortListener, Unsubscribe>();
  return {
    postMessage,
    close,
    start: () => undefined, // it starts with its first listener
    addEventListener(type, listener) {
      if (registered.has(listener)) return;
      const unsubscribe =
        type === 'message'
          ? onMessage((data) => listener({ data }))
          : onClose(() => listener({ data: undefined }));
      registered.set(listener, unsubscribe);
    },
    removeEventListener(_, listener) {
      registered.get(listener)?.();
      registered.delete(listener);
    },
  };
}
