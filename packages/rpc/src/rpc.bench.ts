// Prints what a checked call costs beside the bare port, in a worker thread and in a child process,
// what an artifact costs by transfer and by copy, and that a stream stops while its reader sleeps.
import { fork, type ChildProcess } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { exampleProtocol } from './fixtures/example-protocol.ts';
import { processPort } from './fixtures/process-port.ts';
import {
  createChannelClient,
  wrapMessagePort,
  wrapMessagePortMain,
  type ChannelPort,
} from './index.ts';

const MEBIBYTE = 1024 * 1024;
const part = { name: 'bracket', sizes: [40, 20, 3.5] };

const bareChild = fork(fixture('bare-echo'), { serialization: 'advanced' });
const { port1, port2 } = new MessageChannel();
const worker = new Worker(fixture('peer'), { workerData: port2, transferList: [port2] });
const child = fork(fixture('peer'), { serialization: 'advanced' });
const toWorker = connect(wrapMessagePort(port1));
const toChild = connect(wrapMessagePortMain(processPort(child)));
const echoOfWorker = echoOver(worker, (message, transfer) => worker.postMessage(message, transfer));
const echoOfChild = echoOver(bareChild, (message) => bareChild.send(message));

await compare('small call to a worker thread', 10_000, {
  bare: () => echoOfWorker({ value: part }),
  checked: () => toWorker.call('measure', part),
});
await compare('small call to a child process', 10_000, {
  bare: () => echoOfChild({ value: part }),
  checked: () => toChild.call('measure', part),
});
await letReaderSleep(); // this goes ahead of the artifact, whose freed memory would hide what it takes
let artifact = new Uint8Array(64 * MEBIBYTE); // the same one travels, or collecting garbage is measured
for (const move of [true, false]) {
  await compare(`64 MiB there and back by ${move ? 'transfer' : 'copy'}`, move ? 100 : 5, {
    bare: async () => {
      const transfer = move ? [artifact.buffer] : [];
      ({ value: artifact } = await echoOfWorker({ value: artifact, move }, transfer));
    },
    checked: async () => {
      const transfer = move ? [artifact.buffer] : [];
      artifact = await toWorker.call('echo', { bytes: artifact, move }, { transfer });
    },
  });
}

port1.close();
await worker.terminate();
for (const process of [child, bareChild]) process.kill();

/** Compares both kinds, which take turns, so that a busy machine and the collector's pauses slow them alike. */
async function compare(
  title: string,
  count: number,
  kinds: Record<'bare' | 'checked', () => Promise<unknown>>,
): Promise<void> {
  const times = { bare: [] as number[], checked: [] as number[] };
  for (let turn = -count / 5; turn < count; turn += 1) {
    for (const kind of ['bare', 'checked'] as const) {
      const start = performance.now();
      await kinds[kind]();
      if (turn >= 0) times[kind].push(performance.now() - start); // the first turns warm up
    }
  }
  const [bare, checked] = [quickestTenth(times.bare), quickestTenth(times.checked)];
  const ratio = (checked / bare).toFixed(2);
  console.log(`${title}: bare ${inWords(bare)}, checked ${inWords(checked)}, ${ratio} times`);
}

/** 1 GiB waits at the worker for a reader that takes one chunk and sleeps. */
async function letReaderSleep(): Promise<void> {
  globalThis.gc?.();
  const before = process.memoryUsage.rss();
  const start = performance.now();
  const chunks = toWorker.listen('chunks', { count: 1024, size: MEBIBYTE });
  await chunks.next();
  await wait(1000);
  const held = (process.memoryUsage.rss() - before) / MEBIBYTE;
  const made = (await toWorker.call('census', undefined)).chunks;
  console.log(`1 GiB for a sleeping reader: ${made} of 1024 MiB made, ${held.toFixed(0)} MiB held`);
  let read = 1;
  while (!(await chunks.next()).done) read += 1;
  const seconds = (performance.now() - start) / 1000 - 1;
  console.log(`the same once it wakes: ${read} MiB read, ${(read / seconds).toFixed(0)} MiB/s`);
}

function inWords(milliseconds: number): string {
  if (milliseconds > 1) return `${milliseconds.toFixed(1)} ms`;
  return `${(milliseconds * 1000).toFixed(0)} µs (${(1000 / milliseconds).toFixed(0)}/s)`;
}

/** The collector's pauses lie above it, and every arriving artifact wakes the collector. */
function quickestTenth(times: number[]): number {
  return times.toSorted((first, second) => first - second)[Math.floor(times.length / 10)]!;
}

function connect(port: ChannelPort) {
  return createChannelClient({ port, protocolSchemas: exampleProtocol, livenessTimeout: 10_000 });
}

interface Echo<Value> {
  readonly value: Value;
  readonly move?: boolean;
}

/** Asks one question at a time, which the next message answers. */
function echoOver(
  peer: Worker | ChildProcess,
  post: (message: Echo<unknown>, transfer: ArrayBuffer[]) => void,
) {
  let answer: (message: any) => void;
  peer.on('message', (message) => answer(message));
  return <Value>(message: Echo<Value>, transfer: ArrayBuffer[] = []): Promise<Echo<Value>> =>
    new Promise((resolve) => {
      answer = resolve;
      post(message, transfer);
    });
}

function fixture(name: string): URL {
  return new URL(`./fixtures/${name}.ts`, import.meta.url);
}
