/** What a mill calls out on the local network. */
export interface CarveraBroadcast {
  readonly name: string;
  readonly address: string;
  readonly port: number;
  /** Whether another application holds the mill. */
  readonly busy: boolean;
}

const LONGEST_NAME = 64;

/**
 * Expects exactly four pieces: name, address, port and 0 or 1. A comma within the name would make
 * five, so such a datagram is refused as a whole.
 */
export function parseCarveraBroadcast(bytes: Uint8Array): CarveraBroadcast | undefined {
  const pieces = textOf(bytes)?.trim().split(',') ?? [];
  const [name = '', address = '', port = '', busy = ''] = pieces;
  const isRead =
    pieces.length === 4 &&
    name.length >= 1 &&
    name.length <= LONGEST_NAME &&
    /^\d{1,3}(?:\.\d{1,3}){3}$/.test(address) &&
    /^\d{1,5}$/.test(port) &&
    Number(port) >= 1 &&
    Number(port) <= 65_535 &&
    /^[01]$/.test(busy);
  return isRead ? { name, address, port: Number(port), busy: busy === '1' } : undefined;
}

function textOf(bytes: Uint8Array): string | undefined {
  try {
    // Without fatal, malformed bytes would become replacement characters and could pass as a name.
    // Here they throw, and the caller is left with no pieces.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return undefined;
  }
}
