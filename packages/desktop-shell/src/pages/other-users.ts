import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';

/** What Linux tells of all connections. One over IPv4 stands in the second file where its program asked for both kinds. */
const tables = ['/proc/net/tcp', '/proc/net/tcp6'];

/**
 * Whether the program at the other end, on this computer, runs for another of its users. Not for its administrator, who
 * may do everything anyway, and whose programs pass connections on. Where the system doesn't tell, nobody else does.
 */
export function isOfAnotherUser({ remotePort, localPort }: Socket): boolean {
  const own = process.getuid?.();
  if (own === undefined || remotePort === undefined || localPort === undefined) return false;
  const ends = [remotePort, localPort].map((port) => `:${hexadecimal(port)}`);
  return tables.flatMap(rowsOf).some(([, from = '', to = '', , , , , user]) => {
    const isOtherEnd = from.endsWith(ends[0]!) && to.endsWith(ends[1]!);
    return isOtherEnd && Number(user) !== own && Number(user) !== 0;
  });
}

function hexadecimal(port: number): string {
  return port.toString(16).toUpperCase().padStart(4, '0');
}

function rowsOf(table: string): string[][] {
  try {
    const lines = readFileSync(table, 'utf8').split('\n').slice(1);
    return lines.map((line) => line.trim().split(/\s+/));
  } catch {
    return []; // another system, or no IPv6
  }
}
