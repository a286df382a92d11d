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
import { CodedError } from '@zorlen/core';
import { dialSocket, listenOnSocket, newSocketAddress } from './ports/process-sockets.ts';
import { makeSocketFolder, sweepSocketFolders } from './ports/socket-folder.ts';
import { encodeFrame } from './wire/frames.ts';
import type { LinkReceiver } from './wire/links.ts';

const PATIENCE_MILLISECONDS = 10_000; // the other start may be just beginning
const ENDING_MILLISECONDS = 120_000; // it saves first, and may ask the person
const RETRY_MILLISECONDS = 50;
const MAX_FOLDER_BYTES = 90; // a socket's path has 100

let lock: DatabaseSync | undefined; // the system releases it when this process ends, however it ends

export type Instance =
  /** It may have had to wait for the end of another one, which may have been updated then. */
  | { readonly isFirst: true; readonly hasWaited: boolean }
  /** The answer is what the first instance has to say to the arguments, if anything. */
  | { readonly isFirst: false; readonly answer: string | undefined };

/**
 * Takes the arguments of another start, and may answer with a text for the person there. `false` leaves them to that start,
 * since this process is ending.
 */
export type OnSecondStart = (args: string[]) => Promise<string | false | undefined>;

/**
 * Makes this process the only one that works with the folder. When there is one already, that one gets the arguments; when
 * it is ending, this one takes its place then. Rejects with the system's error where the folder can't be written, with the
 * code `ENOANSWER` when the other process hangs, and with `ENOTENDED` when it takes too long to end.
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
  let end = Date.now() + PATIENCE_MILLISECONDS;
  let isEnding = false;
  while (Date.now() < end) {
    lock = tryToLock(lockFile);
    if (lock) {
      await listenForOthers(folder, addressFile, onSecond);
      sweepSocketFolders().catch(() => {}); // the next start tries again
      return { isFirst: true, hasWaited: isEnding };
    }
    const answer = await handOver(addressFile, args);
    if (typeof answer === 'object') return { isFirst: false, answer: answer.text };
    if (answer === 'ending' && !isEnding) {
      isEnding = true;
      end = Date.now() + ENDING_MILLISECONDS;
      console.log('Qiv is just ending. It opens again after that.');
    }
    await delay(RETRY_MILLISECONDS);
  }
  throw isEnding
    ? new CodedError('ENOTENDED', 'Qiv is still ending.')
    : new CodedError('ENOANSWER', 'Qiv is running already, but it does not answer.');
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
    const answer = (text?: string | false) => {
      if (text !== false) link.send(encodeFrame(text));
      link.end();
    };
    onSecond(hello.args).then(answer, () => answer());
  });
  await once(server, 'listening');
  server.unref();
  writeFileSync(addressFile, address);
}

type Answer = { readonly text: string | undefined } | 'ending' | 'none';

/** Gives the arguments to the running process. It is ending when it hangs up without an answer. */
async function handOver(addressFile: string, args: string[]): Promise<Answer> {
  const address = readAddress(addressFile);
  if (!address) return 'none';
  const taken = Promise.withResolvers<boolean>();
  const answer = Promise.withResolvers<Answer>();
  let messages = 0;
  const receiver: LinkReceiver = {
    receive({ data }) {
      messages += 1;
      if (messages === 1) taken.resolve(true);
      else answer.resolve({ text: data as string | undefined });
    },
    closed() {
      taken.resolve(false);
      answer.resolve('ending');
    },
  };
  const link = await dialSocket(address, { args }, receiver).catch(() => undefined);
  if (!link) return 'none';
  const patience = <T>(otherwise: T) => delay(PATIENCE_MILLISECONDS, otherwise, { ref: false });
  try {
    if (!(await Promise.race([taken.promise, patience(false)]))) return 'none';
    // While it starts, it answers late, and has the arguments.
    return await Promise.race([answer.promise, patience({ text: undefined })]);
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
