import { once } from 'node:events';
import {
  chmodSync,
  closeSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as delay } from 'node:timers/promises';
import { dialSocket, listenOnSocket, newSocketAddress } from './ports/process-sockets.ts';
import { makeSocketFolder, sweepSocketFolders } from './ports/socket-folder.ts';
import { encodeFrame } from './wire/frames.ts';
import type { LinkReceiver } from './wire/links.ts';

const PATIENCE_MILLISECONDS = 10_000; // the other start may be just beginning or ending
const RETRY_MILLISECONDS = 30;
const MAX_FOLDER_BYTES = 90; // a socket's path has 100

let lock: DatabaseSync | undefined; // the system releases it when this process ends, however it ends

export type Instance =
  | { readonly isFirst: true }
  /** The answer is what the first instance has to say to the arguments, if anything. */
  | { readonly isFirst: false; readonly answer: string | undefined };

/** Takes the arguments of another start, and may answer with a text for the person there. */
export type OnSecondStart = (args: string[]) => Promise<string | undefined>;

/**
 * Makes this process the only one that works with the folder. When there is one already, that one gets the arguments.
 * Rejects with the system's error where the folder can't be written.
 */
export async function singleInstance(
  folder: string,
  args: string[],
  onSecond: OnSecondStart,
): Promise<Instance> {
  mkdirSync(folder, { recursive: true });
  closeToOthers(folder);
  const lockFile = join(folder, 'instance-lock');
  closeSync(openSync(lockFile, 'a')); // a lock on a file that can't be written would hold nobody off
  const addressFile = join(folder, 'instance-address');
  const end = Date.now() + PATIENCE_MILLISECONDS;
  while (Date.now() < end) {
    lock = tryToLock(lockFile);
    if (lock) {
      await listenForOthers(folder, addressFile, onSecond);
      sweepSocketFolders().catch(() => {}); // the next start tries again
      return { isFirst: true };
    }
    const answer = await handOver(addressFile, args);
    if (answer) return { isFirst: false, answer: answer.text };
    await delay(RETRY_MILLISECONDS);
  }
  throw new Error('Qiv is running already, but it does not answer.');
}

function closeToOthers(folder: string): void {
  try {
    chmodSync(folder, 0o700);
  } catch {
    // Some disks keep no such rights, and the folder serves there as well.
  }
}

function tryToLock(file: string): DatabaseSync | undefined {
  const database = new DatabaseSync(file, { timeout: 0 });
  try {
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return database;
  } catch {
    database.close();
    return undefined;
  }
}

async function listenForOthers(
  folder: string,
  addressFile: string,
  onSecond: OnSecondStart,
): Promise<void> {
  const previous = readAddress(addressFile);
  // A killed process leaves its socket's file behind.
  if (previous && dirname(previous) === folder) rmSync(previous, { force: true });

  const address =
    Buffer.byteLength(folder) > MAX_FOLDER_BYTES
      ? makeSocketFolder().address
      : newSocketAddress(folder);
  const server = listenOnSocket(address, (hello, linkTo) => {
    if (!('args' in hello)) return;
    const link = linkTo({ receive() {}, closed() {} });
    link.send(encodeFrame('taken'));
    const answer = (text?: string) => {
      link.send(encodeFrame(text));
      link.end();
    };
    onSecond(hello.args).then(answer, () => answer());
  });
  await once(server, 'listening');
  server.unref();
  writeFileSync(addressFile, address);
}

/** Returns nothing unless the running process has taken the arguments. */
async function handOver(
  addressFile: string,
  args: string[],
): Promise<{ readonly text: string | undefined } | undefined> {
  const address = readAddress(addressFile);
  if (!address) return undefined;
  const taken = Promise.withResolvers<boolean>();
  const answer = Promise.withResolvers<string | undefined>();
  let messages = 0;
  const receiver: LinkReceiver = {
    receive({ data }) {
      messages += 1;
      if (messages === 1) taken.resolve(true);
      else answer.resolve(data as string | undefined);
    },
    closed() {
      taken.resolve(false);
      answer.resolve(undefined);
    },
  };
  const link = await dialSocket(address, { args }, receiver).catch(() => undefined);
  if (!link) return undefined;
  try {
    if (!(await taken.promise)) return undefined;
    const patience = delay(PATIENCE_MILLISECONDS, undefined, { ref: false });
    return { text: await Promise.race([answer.promise, patience]) };
  } finally {
    link.end();
  }
}

function readAddress(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8') || undefined;
  } catch {
    return undefined;
  }
}
