/*
 * Starts a staged command on a pseudo-terminal whose two ends this process opens itself. The child
 * gets the slave as its three standard streams and waits for a line on a separate pipe, while the
 * master serves for reading, writing and resizing. Output is read through a stream into a byte
 * queue, and input goes to the bare descriptor in the order of the calls. Writing and resizing
 * both depend on one flag, which falls when the stream ends, fails or closes, or when the queue is
 * finished.
 */
import { spawn } from 'node:child_process';
import { close, write } from 'node:fs';
import type { Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { ReadStream } from 'node:tty';
import { promisify } from 'node:util';
import { codeOf, createSerialQueue } from '@zorlen/core';
import type { TerminalSize } from '../contract.ts';
import { queueStream } from './byte-queue.ts';
import type { PtyLibrary } from './pty-library.ts';
import type { StartedProgram } from './settle.ts';
import { endOf, startBarrier, type StagedLaunch } from './start-pipes.ts';

export interface TerminalProgram extends StartedProgram {
  readonly output: AsyncIterable<Uint8Array>;
  write(bytes: Uint8Array): void;
  resize(size: TerminalSize): void;
}

export function startLinuxTerminal(
  staged: StagedLaunch,
  { columns, rows }: TerminalSize,
  native: NonNullable<PtyLibrary['native']>,
): TerminalProgram {
  const { vector, workingDirectory: cwd, environment: env, commandId, announcement } = staged;
  const { master, slave } = native.open(columns, rows);
  const [program = '', ...words] = vector;
  // The fourth entry becomes descriptor 3, where the staged shell waits, so the barrier takes
  // nothing from the terminal's own input.
  const child = spawn(program, words, {
    cwd,
    env,
    detached: true,
    stdio: [slave, slave, slave, 'pipe'],
  });
  close(slave); // else the terminal would never end
  const primary = new ReadStream(master);
  const queue = queueStream(primary, { commandId, stream: 'pty' }, announcement);
  const input = createInput(master);
  let isOpen = true;
  for (const event of ['end', 'error', 'close']) {
    primary.once(event, () => {
      isOpen = false; // the descriptor may soon be another file's
    });
  }
  return {
    ...startBarrier(child.stdio[3] as Writable, announcement),
    root: child.pid ?? -1,
    ended: endOf(child),
    output: queue.iterable,
    write(bytes) {
      if (isOpen) void input(bytes, () => isOpen);
    },
    resize(size) {
      if (isOpen) native.resize(master, size.columns, size.rows);
    },
    release: () =>
      queue.finish(() => {
        isOpen = false;
        primary.destroy();
      }),
  };
}

/** A terminal takes a few kilobytes at a time, and no more until its program reads them. */
function createInput(descriptor: number) {
  const inOrder = createSerialQueue();
  const writeSome = promisify(write);
  return (bytes: Uint8Array, isOpen: () => boolean) =>
    inOrder(async () => {
      let rest = bytes;
      while (rest.length > 0 && isOpen()) {
        try {
          // The terminal may take less than it is given: of 10,000 bytes with 4,096 taken, the
          // other 5,904 go into the next round.
          const { bytesWritten } = await writeSome(descriptor, rest);
          rest = rest.subarray(bytesWritten);
        } catch (error) {
          if (codeOf(error) !== 'EAGAIN') return; // the terminal is gone
          // The same bytes are tried again, and the queue holds back later input meanwhile, so
          // nothing overtakes them.
          await wait(5);
        }
      }
    });
}
