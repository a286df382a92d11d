import { randomBytes, randomInt } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';

const FIRST_PORT = 20_000;
const PORT_FILE = 'page-port';
const END_OF_PORTS = 32_768; // from here on systems choose ports for outgoing connections

export interface PageListeners {
  port: number;
  servers: Server[];
}

/**
 * Listens for the pages on the same port in every run: what a page stores belongs to its origin, and
 * so to the port. While another program has it, any other port serves, for that run only.
 */
export async function listenOnSavedPort(dataFolder: string): Promise<PageListeners> {
  const file = join(dataFolder, PORT_FILE);
  const saved = readPort(file);
  if (saved) return (await listenOn(saved)) ?? (await listenOnFreePort(() => 0));
  const listeners = await listenOnFreePort(() => randomInt(FIRST_PORT, END_OF_PORTS));
  try {
    writeFileSync(file, String(listeners.port));
  } catch {
    // A page can still say that the folder cannot be written.
  }
  return listeners;
}

/**
 * An origin for links, which no earlier run had: once that has ended, another user's program may have taken its port, and
 * left something in the person's browser. Gives the servers that it needs beside those of the saved port.
 */
export async function openLinkOrigin(
  savedPort: number,
): Promise<{ readonly origin: string; readonly servers: readonly Server[] }> {
  if (process.platform !== 'darwin') {
    const name = `qiv-${randomBytes(8).toString('hex')}`;
    return { origin: `http://${name}.localhost:${savedPort}`, servers: [] };
  }
  const { port, servers } = await listenOnFreePort(() => randomInt(FIRST_PORT, END_OF_PORTS));
  return { origin: pageOrigin(port), servers }; // Safari finds no other name
}

/** What the pages' addresses begin with, as far as a run before has settled it. */
export function savedPageOrigin(dataFolder: string): string | undefined {
  const port = readPort(join(dataFolder, PORT_FILE));
  return port === undefined ? undefined : pageOrigin(port);
}

export function pageOrigin(port: number): string {
  const host = process.platform === 'darwin' ? 'localhost' : 'qiv.localhost'; // Safari doesn't find the second one
  return `http://${host}:${port}`;
}

function readPort(file: string): number | undefined {
  try {
    const port = Number(readFileSync(file, 'utf8'));
    return port >= FIRST_PORT && port < END_OF_PORTS ? port : undefined;
  } catch {
    return undefined;
  }
}

async function listenOnFreePort(choosePort: () => number): Promise<PageListeners> {
  for (;;) {
    const listeners = await listenOn(choosePort());
    if (listeners) return listeners;
  }
}

/** Returns nothing when the port is taken. */
async function listenOn(wanted: number): Promise<PageListeners | undefined> {
  let first: Server | undefined;
  try {
    first = await listenAt('127.0.0.1', wanted);
    const { port } = first.address() as AddressInfo;
    // Browsers try this address first, so no other user's program may sit there.
    const second = await listenAt('::1', port).catch(nothingWithoutIpv6);
    return { port, servers: second ? [first, second] : [first] };
  } catch (error) {
    first?.close();
    if (codeOf(error) === 'EADDRINUSE' || codeOf(error) === 'EACCES') return undefined;
    throw error;
  }
}

function listenAt(host: string, port: number): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer();
    server.once('error', reject);
    server.listen({ host, port, exclusive: true }, () => resolve(server));
  });
}

function nothingWithoutIpv6(error: unknown): undefined {
  if (codeOf(error) !== 'EADDRNOTAVAIL' && codeOf(error) !== 'EAFNOSUPPORT') throw error;
}

function codeOf(error: unknown): string | undefined {
  return (error as NodeJS.ErrnoException).code;
}
