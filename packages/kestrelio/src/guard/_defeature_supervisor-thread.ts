// Owns the probe worker: starts it for the first step, and ends it when a step crashed or takes too long. Whoever asks is
// blocked until the answer comes, and could do neither.
import { Worker, workerData } from 'node:worker_threads';
import { messageOf } from '@zorlen/core';
import {
  ANSWERS,
  BEATS,
  type GuardAnswer,
  type GuardMessage,
  type ProbeAnswer,
  type ProbeRequest,
  type SupervisorData,
} from './requests.ts';

const BEAT_MS = 250;
const IDLE_MS = 60_000; // the worker's kernel holds some 160 MB

const { port, signal, wasmModule } = workerData as SupervisorData;

let worker: ProbeWorker | undefined;
let idle: NodeJS.Timeout | undefined;

setInterval(() => Atomics.add(signal, BEATS, 1), BEAT_MS);
port.on('message', (message: GuardMessage) => {
  if (message.type === 'stop') retire();
  else void answer(message);
});

async function answer({ id, seconds, request }: GuardMessage & { type: 'run' }): Promise<void> {
  clearTimeout(idle);
  const used = (worker ??= startWorker());
  const found = await runIn(used, request, seconds);
  if (worker !== used) return; // stopped: nobody waits
  if (found.type === 'fault') retire();
  else idle = setTimeout(retire, IDLE_MS);
  const message: GuardAnswer = { id, answer: found };
  port.postMessage(message, found.type === 'done' ? [found.bundle.buffer] : []);
  Atomics.add(signal, ANSWERS, 1);
  Atomics.notify(signal, ANSWERS);
}

function retire(): void {
  void worker?.thread.terminate();
  worker = undefined;
}

interface ProbeWorker {
  readonly thread: Worker;
  readonly ready: Promise<unknown>;
  /** Settles when the thread is over, which it never is by itself. */
  readonly ended: Promise<ProbeAnswer>;
}

function startWorker(): ProbeWorker {
  const thread = new Worker(new URL('_defeature_worker.ts', import.meta.url), {
    workerData: { wasmModule },
  });
  const ready = Promise.withResolvers<unknown>();
  const ended = Promise.withResolvers<ProbeAnswer>();
  const end = (why: string) =>
    ended.resolve({ type: 'fault', reason: `the kernel crashed (${why})` });
  thread.once('message', ready.resolve);
  thread.once('error', (error) => end(messageOf(error)));
  thread.once('exit', () => end('its thread ended'));
  return { thread, ready: ready.promise, ended: ended.promise };
}

/** The time that the worker takes to start doesn't count. */
async function runIn(
  { thread, ready, ended }: ProbeWorker,
  request: ProbeRequest,
  seconds: number,
): Promise<ProbeAnswer> {
  await Promise.race([ready, ended]);
  const answered = Promise.withResolvers<ProbeAnswer>();
  const late: ProbeAnswer = {
    type: 'fault',
    reason: `the kernel did not finish within ${seconds} s`,
  };
  const end = performance.now() + seconds * 1000;
  thread.once('message', (found: ProbeAnswer) => {
    answered.resolve(performance.now() > end ? late : found); // the timer may ring late
  });
  thread.postMessage(
    request,
    request.bodies.map(({ buffer }) => buffer as ArrayBuffer),
  );
  const timer = setTimeout(() => answered.resolve(late), seconds * 1000);
  try {
    return await Promise.race([answered.promise, ended]);
  } finally {
    clearTimeout(timer);
  }
}
