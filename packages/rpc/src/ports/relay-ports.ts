import type { Unsubscribe } from '@zorlen/core';

/** Where a page's bridge script hears the main process. */
export interface RelaySource {
  on(
    channel: string,
    handler: (value: unknown, ports: readonly MessagePort[]) => void,
  ): Unsubscribe;
}

/** The page's window, where its scripts hear messages. */
export type RelayTarget = EventTarget & { readonly origin: string };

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
  page: RelayTarget = globalThis as unknown as RelayTarget,
): Unsubscribe {
  return source.on(tag, (value, ports) => {
    const data: RelayedMessage = { tag, value };
    // Posted to the window, a port would turn into another one, which never hears that its far end is gone.
    page.dispatchEvent(
      new MessageEvent('message', { data, origin: page.origin, ports: [...ports] }),
    );
  });
}
