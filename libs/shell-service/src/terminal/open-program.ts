import { randomUUID } from 'node:crypto';
import { waitAtMost } from '@zorlen/core';
import type { ShellExit, TerminalSize } from '../contract.ts';
import { byteQueue } from '../launch/byte-queue.ts';
import { loadPtyLibrary } from '../launch/pty-library.ts';
import type { TerminalSession } from './open-terminal.ts';

export interface TrustedProgram {
  readonly file: string;
  readonly args: readonly string[];
  readonly env: NodeJS.ProcessEnv;
  readonly cwd: string;
}

const GRACE_MILLISECONDS = 3000; // until a program that hears that its terminal is gone has ended

/** Runs one program of the person's own in a terminal, without a sandbox: it has all of their rights. */
export async function openTrustedProgram(
  { file, args, env, cwd }: TrustedProgram,
  { columns, rows }: TerminalSize,
): Promise<TerminalSession> {
  const { spawn } = await loadPtyLibrary();
  const id = randomUUID();
  const terminal = spawn(file, [...args], {
    name: 'xterm-256color',
    cols: columns,
    rows,
    cwd,
    env,
    encoding: null,
  });
  const queue = byteQueue(
    () => terminal.pause(),
    () => terminal.resume(),
    { commandId: id, stream: 'pty' },
  );
  terminal.onData((data: string | Uint8Array) => {
    queue.push(typeof data === 'string' ? Buffer.from(data) : data);
  });
  const { promise: exited, resolve } = Promise.withResolvers<ShellExit>();
  terminal.onExit(({ exitCode, signal }) => {
    queue.finish(() => undefined);
    resolve(signal ? { signal: String(signal) } : { exitCode });
  });
  const kill = (signal?: string) => {
    try {
      terminal.kill(signal);
    } catch {
      // It has ended.
    }
  };
  return {
    id,
    access: { read: [], write: [], domains: [] },
    runsProgram: true,
    output: queue.iterable,
    exited,
    write: (bytes) => terminal.write(Buffer.from(bytes) as unknown as string), // its types know text only
    resize: (size) => terminal.resize(size.columns, size.rows),
    async [Symbol.asyncDispose]() {
      kill();
      await waitAtMost(GRACE_MILLISECONDS, exited);
      if (process.platform !== 'win32') kill('SIGKILL');
      await exited;
    },
  };
}
