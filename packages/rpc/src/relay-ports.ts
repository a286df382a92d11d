import type { Unsubscribe } from '@zorlen/core';

/** Where a page's bridge script hears the main process. */
export interface RelaySource {
  on(
    channel: string,
    handler: (value: unknown, ports: readonly MessagePort[]) => void,
  ): Unsubscribe;
}

/** The page's window, as far as the relay needs it. */
export interface RelayWindow {
  readonly origin: string;
  postMessage(message: unknown, targetOrigin: string, transfer: MessagePort[]): void;
}

export interface RelayedMessage {
  readonly tag: string;
  readonly value: unknown;
}

/**
 * Passes what the main process sends under the tag into the page, with its ports. The page hears a
 * `message` event on its window whose data is a {@link RelayedMessage}.
 */
export function relayBridgePorts(
  tag: string,
  source: RelaySource,
  page: RelayWindow = globalThis as unknown as RelayWindow,
): Unsubscribe {
  return source.on(tag, (value, ports) => {
    const message: RelayedMessage = { tag, value };
    page.postMessage(message, page.origin, [...ports]);
  });
}
