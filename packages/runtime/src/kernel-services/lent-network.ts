/** A way to the few addresses that kernels need. Where models run, a process has no network of its own. */
export interface LentNetwork {
  /** Gets what lies at an address. */
  readonly fetch: typeof globalThis.fetch;
  openWebSocket(url: URL): WebSocket;
}

let lent: LentNetwork | undefined;

/** Undefined where kernels have the network of their process. */
export function lentNetwork(): LentNetwork | undefined {
  return lent;
}

export function lendNetwork(network: LentNetwork | undefined): void {
  lent = network;
}
