/*
 * Starts a staged command through the terminal library's `spawn` and holds it back by way of the
 * terminal itself. A random token goes into the child's environment, and opening the gate types
 * that token as the first line, which the staged shell compares before it goes on. Output passes
 * the gate's marker filter, then the announcement, and what is left reaches the queue. The exit
 * callback settles `ended`, while `release` finishes the queue separately.
 */
import { randomUUID } from 'node:crypto';
import type { ShellExit, TerminalSize } from '../contract.ts';
import { byteQueue } from './byte-queue.ts';
import { createMarkerFilter } from './marker-filter.ts';
import type { PtyLibrary } from './pty-library.ts';
import { gateVariable, terminalStartMarker } from './staging.ts';
import type { TerminalProgram } from './start-linux-terminal.ts';
import type { StagedLaunch } from './start-pipes.ts';

export interface TerminalStartGate {
  readonly environment: Readonly<Record<string, string>>;
  /** Has the staged terminal go on. */
  open(write: (text: string) => void): void;
  pass(chunk: Uint8Array): Uint8Array | undefined;
}

/** The barrier of a terminal that has no descriptors besides itself: it waits for a token as its first line. */
export function createTerminalStartGate(): TerminalStartGate {
  // Without its hyphens a UUID is 32 hexadecimal digits, one plain word for the shell to compare.
  const token = randomUUID().replaceAll('-', '');
  const filter = createMarkerFilter(Buffer.from(terminalStartMarker));
  let isOpen = false;
  return {
    environment: { [gateVariable]: token },
    open(write) {
      // A second token would be typed into the program that already runs.
      if (isOpen) throw new Error('The terminal start gate is already open.');
      isOpen = true;
      write(`${token}\n`);
    },
    pass: (chunk) => filter.pass(chunk),
  };
}

export function startMacTerminal(
  staged: StagedLaunch,
  { columns, rows }: TerminalSize,
  { spawn }: PtyLibrary,
): TerminalProgram {
  const { vector, workingDirectory: cwd, environment, commandId, announcement } = staged;
  const gate = createTerminalStartGate();
  const [program = '', ...words] = vector;
  const terminal = spawn(program, words, {
    name: environment['TERM'] ?? 'xterm-256color',
    cols: columns,
    rows,
    cwd,
    env: { ...environment, ...gate.environment },
    encoding: null,
  });
  const queue = byteQueue(
    () => terminal.pause(),
    () => terminal.resume(),
    { commandId, stream: 'pty' },
  );
  terminal.onData((data: string | Uint8Array) => {
    const inside = gate.pass(typeof data === 'string' ? Buffer.from(data) : data);
    // When the gate gives nothing back for a chunk, the announcement doesn't see it and nothing is
    // queued.
    const rest = inside && announcement.pass(inside);
    if (rest) queue.push(rest);
  });
  const { promise: ended, resolve } = Promise.withResolvers<ShellExit>();
  terminal.onExit(({ exitCode, signal }) => {
    announcement.end(true);
    // A signal of 0 or none counts as an ordinary exit: signal 9 gives { signal: '9' }, while code
    // 2 with signal 0 gives { exitCode: 2 }.
    resolve(signal ? { signal: String(signal) } : { exitCode });
  });
  const kill = () => {
    try {
      terminal.kill('SIGKILL');
    } catch {
      // It has ended.
    }
  };
  return {
    root: terminal.pid,
    ended,
    output: queue.iterable,
    write: (bytes) => terminal.write(Buffer.from(bytes) as unknown as string), // its types know text only
    resize: (size) => terminal.resize(size.columns, size.rows),
    open: () => gate.open((text) => terminal.write(text)),
    abandon() {
      announcement.abandon();
      kill();
    },
    release: () => queue.finish(kill),
  };
}
