// What the main process gives kernel hosts in place of a network. It loads no kernel.

export { isKnownAddress, type NetworkSettings } from './known-addresses.ts';
export { serveNetwork } from './serve-network.ts';
