import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import type { Server } from 'node:net';
import { sep } from 'node:path';
import { encodeFrame } from '../wire/frames.ts';
import type { Link, LinkReceiver } from '../wire/links.ts';
import { linkSocket } from '../wire/socket-link.ts';

/** The first message on a socket between two processes or threads: what it is for. */
export type Hello =
  | { end: string } // to the holder of this port end: connect us
  | { key: string; address: string } // to the main process: you invited me
  | { args: string[] }; // to the first instance of the program: I was started as well

/** Takes the caller in by giving its link a receiver; otherwise it is refused. */
export type Welcome = (hello: Hello, linkTo: (receiver: LinkReceiver) => Link) => void;

/** An address that nobody can guess; on Windows everybody may try to open a pipe. */
export function newSocketAddress(folder: string, name = randomBytes(4).toString('hex')): string {
  const isPipe = process.platform === 'win32';
  return socketAddressStart(folder) + (isPipe ? randomBytes(16).toString('hex') : name);
}

/** How the addresses of the program's own sockets begin. */
function socketAddressStart(folder: string): string {
  return process.platform === 'win32' ? '\\\\.\\pipe\\qiv-' : folder + sep;
}

/** Whether `newSocketAddress` can have given it. Whoever dials another one sends files to programs of the system. */
export function isSocketAddress(address: string, folder: string): boolean {
  const start = socketAddressStart(folder);
  return address.startsWith(start) && /^[0-9a-f]+$/.test(address.slice(start.length));
}

export function removeSocket(address: string): void {
  if (process.platform !== 'win32') rmSync(address, { force: true }); // pipes are no files, and go with their process
}

export function listenOnSocket(address: string, welcome: Welcome): Server {
  const server = createServer((socket) => {
    let receiver: LinkReceiver | undefined;
    const link = linkSocket(socket, {
      receive(message) {
        if (receiver) {
          receiver.receive(message);
          return;
        }
        welcome(readHello(message.data), (taker) => {
          receiver = taker;
          return link;
        });
        if (!receiver) socket.destroy();
      },
      closed: () => receiver?.closed(),
    });
  });
  return server.listen(address);
}

/** Reads how somebody introduces himself, or throws. */
function readHello(value: unknown): Hello {
  const { end, key, address, args } = (value ?? {}) as Record<string, unknown>;
  if (typeof end === 'string') return { end };
  if (typeof key === 'string' && typeof address === 'string') return { key, address };
  if (Array.isArray(args) && args.every((arg) => typeof arg === 'string')) return { args };
  throw new Error('Somebody dials without saying what for.');
}

export function dialSocket(address: string, hello: Hello, receiver: LinkReceiver): Promise<Link> {
  return new Promise((resolve, reject) => {
    const socket = connect(address, () => {
      const link = linkSocket(socket, receiver);
      link.send(encodeFrame(hello));
      resolve(link);
    });
    socket.once('error', reject);
  });
}
