// One launch as its helper tells it, from the ready answer to the exit.

import { createOutputTail } from '@zorlen/contained-processes';
import { after, messageOf, onAbort } from '@zorlen/core';
import type { ProviderRefusal, ShellExit } from '../contract.ts';
import { createByteQueue, type ByteQueue } from './byte-queue.ts';
import { createWindowsFrameDecoder } from './frame-codec.ts';
import {
  decodeWindowsHelperFrame,
  encodeWindowsHostFrame,
  type HelperFrame,
  type HostFrame,
  type WindowsHelperReady,
} from './frames.ts';
import { exitOf, type HelperProcess } from './helper-process.ts';

export interface ChannelFailure {
  readonly kind: 'failed';
  readonly message: string;
}
/**
 * Keeps the provider's whole refusal, where a failure has only a message.
 */
type Refused = { readonly kind: 'refused'; readonly refusal: ProviderRefusal };

export type ChannelAnswer =
  | { readonly kind: 'ready'; readonly ready: WindowsHelperReady }
  | Refused
  | ChannelFailure;
export type ChannelLaunch =
  | { readonly kind: 'started'; readonly shellPid: number }
  | Refused
  | ChannelFailure;
export type ChannelEnding = { readonly kind: 'exit'; readonly exit: ShellExit } | ChannelFailure;

type OutputName = 'stdout' | 'stderr' | 'output';

export interface HelperChannel {
  /** The helper's answer to what it was asked to launch. */
  readonly answer: Promise<ChannelAnswer>;
  readonly launched: Promise<ChannelLaunch>;
  readonly ended: Promise<ChannelEnding>;
  /** Settles once the helper is gone. */
  readonly closed: Promise<void>;
  readonly outputs: Readonly<Record<OutputName, AsyncIterable<Uint8Array>>>;
  send(frame: HostFrame): void;
  /** Tells the shell that nothing more will be typed. */
  closeInput(): void;
  /** No longer has the helper wait for whoever reads the outputs. */
  drain(): void;
  /** What the helper has written besides its frames. */
  diagnostics(): string;
}

const diagnosticCharacters = 4096;

/**
 * Turns the events of one helper process into promises and byte queues. Frames from its stdout go
 * through take, and whatever finishes the launch, be it an exit, a refusal, an unreadable frame or
 * the loss of the process, goes through end, where the first one wins. The promises never reject:
 * failures are values, so a caller must look at the kind.
 */
export function openHelperChannel(helper: HelperProcess): HelperChannel {
  const answer = Promise.withResolvers<ChannelAnswer>();
  const launched = Promise.withResolvers<ChannelLaunch>();
  const ended = Promise.withResolvers<ChannelEnding>();
  const closed = Promise.withResolvers<void>();
  // The three outputs share the helper's one stdout, so it may flow again only when none of them
  // is full.
  const full = new Set<OutputName>();
  let isDraining = false;
  let isOver = false;
  let isInputClosed = false;
  let cleanupFailure = '';

  const queueFor = (name: OutputName): ByteQueue =>
    createByteQueue({
      // While draining, a full queue must not stop stdout, or the exit frame behind the unread
      // output would not arrive.
      pause() {
        if (isDraining) return;
        full.add(name);
        helper.stdout.pause();
      },
      resume() {
        // The result of delete tells whether this queue had been full at all. If stdout and stderr
        // both are, the first to catch up leaves the pipe paused for the other.
        if (full.delete(name) && full.size === 0) helper.stdout.resume();
      },
    });
  const queues = {
    stdout: queueFor('stdout'),
    stderr: queueFor('stderr'),
    output: queueFor('output'),
  };
  const drain = () => {
    isDraining = true;
    full.clear();
    helper.stdout.resume();
  };
  const end = (ending: ChannelEnding) => {
    if (isOver) return;
    isOver = true;
    const failure: ChannelFailure =
      ending.kind === 'failed'
        ? ending
        : { kind: 'failed', message: 'the shell ended before it had started.' };
    // Resolving a settled promise does nothing, so the failure reaches only what is still pending.
    // If the exit comes after ready but before started, answer keeps its ready value and launched
    // gets the failure.
    answer.resolve(failure);
    launched.resolve(failure);
    ended.resolve(ending);
    // Ending a queue keeps what it already holds, so a slow reader still gets the last output.
    for (const queue of Object.values(queues)) queue.end();
    drain();
  };
  const take = (frame: HelperFrame) => {
    switch (frame.type) {
      case 'stdout':
      case 'stderr':
      case 'output':
        return queues[frame.type].push(frame.bytes);
      case 'ready':
        return answer.resolve({ kind: 'ready', ready: frame.ready });
      case 'started':
        return launched.resolve({ kind: 'started', shellPid: frame.shellPid });
      case 'refused': {
        const { refusal } = frame;
        // Both are settled before end is called. The other way round, end would fill them with a
        // plain failure and the refusal itself would be lost.
        answer.resolve({ kind: 'refused', refusal });
        launched.resolve({ kind: 'refused', refusal });
        return end({ kind: 'failed', message: refusal.message });
      }
      case 'cleanup-failed':
        // The shell's own exit still counts. What the helper has left is undone by its journal.
        cleanupFailure = `the helper could not undo what it had granted: ${frame.message}`;
        return;
      case 'exit':
        return end({ kind: 'exit', exit: frame.exit });
    }
  };

  const decoder = createWindowsFrameDecoder();
  helper.stdout.on('data', (chunk: Buffer) => {
    if (isOver) return;
    try {
      // A chunk need not match a frame, so each push may give none or several.
      for (const frame of decoder.push(chunk)) take(decodeWindowsHelperFrame(frame));
    } catch (error) {
      // One frame that can't be decoded ends the launch, and later chunks are ignored.
      end({ kind: 'failed', message: messageOf(error) });
    }
  });
  const errors = createOutputTail(diagnosticCharacters);
  helper.stderr.on('data', errors.push);
  helper.stdin.on('error', () => undefined); // that it is gone shows elsewhere
  helper.once('error', (error) => {
    end({ kind: 'failed', message: `the helper could not be started: ${messageOf(error)}` });
    // Without a pid no process came to be, and Node doesn't promise a close event then. With one,
    // closed waits for that event.
    if (helper.pid === undefined) closed.resolve();
  });
  helper.once('close', (code, signal) => {
    const message = cleanupFailure || `${exitOf(code, signal)} before the shell's exit was known.`;
    // Has no effect after an exit frame, which has already settled the ending. Otherwise a failed
    // cleanup, if one was told, is given as the cause in place of the helper's own exit.
    end({ kind: 'failed', message });
    closed.resolve();
  });

  const send = (frame: HostFrame) => {
    const bytes = encodeWindowsHostFrame(frame);
    // A frame for a helper that no longer takes input is dropped without an error. Callers learn
    // of the loss from ended.
    if (helper.stdin.writable) helper.stdin.write(bytes);
  };
  let diagnostics: string | undefined;
  return {
    answer: answer.promise,
    launched: launched.promise,
    ended: ended.promise,
    closed: closed.promise,
    outputs: {
      stdout: queues.stdout.iterable,
      stderr: queues.stderr.iterable,
      output: queues.output.iterable,
    },
    send,
    closeInput() {
      if (isInputClosed) return;
      isInputClosed = true;
      send({ kind: 'close-input' });
    },
    drain,
    // The first call fixes the text, even an empty one, so what the helper writes to stderr
    // afterwards is not in it. It is best called once the helper is gone.
    diagnostics: () => (diagnostics ??= errors.end().trim()),
  };
}

/** The answer to what is to be launched, unless the launch is aborted or the time is over first. */
export function awaitAnswer(
  { answer }: Pick<HelperChannel, 'answer'>,
  signal: AbortSignal,
  milliseconds: number,
): Promise<ChannelAnswer | 'aborted'> {
  return inTime(answer, signal, milliseconds, 'the sandbox helper did not get ready in time.');
}

/** Waits for the start of the shell, unless the launch is aborted or the time is over first. */
export function awaitLaunched(
  { launched }: Pick<HelperChannel, 'launched'>,
  signal: AbortSignal,
  milliseconds: number,
): Promise<ChannelLaunch | 'aborted'> {
  const late = 'the sandbox helper did not start the shell in time.';
  return inTime(launched, signal, milliseconds, late);
}

/**
 * A late answer gives a failure as its value and not an exception. The pending promise itself is
 * left alone and may still settle later.
 */
async function inTime<Value>(
  pending: Promise<Value>,
  signal: AbortSignal,
  milliseconds: number,
  message: string,
): Promise<Value | 'aborted' | ChannelFailure> {
  const first = Promise.withResolvers<Value | 'aborted' | ChannelFailure>();
  const forget = onAbort(signal, () => first.resolve('aborted'));
  const callOff = after(milliseconds, () => first.resolve({ kind: 'failed', message }));
  try {
    // If both have settled by now, the race takes the earlier entry, so an abort wins over an
    // answer.
    return await Promise.race([first.promise, pending]);
  } finally {
    // The signal may outlive this wait, so its listener is removed whatever the outcome, as is the
    // timer.
    forget();
    callOff();
  }
}
