// Prints what small reads cost through view, port and server beside reads of the disk, and what both processes
// hold in memory while a large file is streamed from one to the other.
import { execFileSync, fork } from 'node:child_process';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { processPort } from '../fixtures/process-port.ts';
import {
  composeView,
  InternalAuthority,
  NodeFsChannel,
  NodeFsProvider,
  NodeFsProviderClient,
  qivPathPolicy,
} from '../index.ts';

const MEBIBYTE = 1024 * 1024;
/**
 * Holds the project and, beside it, the authority's own directory, so one removal at the end
 * clears both, even after a failure.
 */
const folder = await mkdtemp(join(tmpdir(), 'qiv-bench-'));
const root = join(folder, 'project');
await mkdir(root);

try {
  await compareSmallReads(5000);
  await streamLargeFile(256);
} finally {
  await rm(folder, { recursive: true });
}

/** The ways take turns, so that a busy machine slows them alike. */
async function compareSmallReads(count: number): Promise<void> {
  const names = Array.from({ length: count }, (_, index) => `part-${index}.kcl`);
  // 20 lines of 11 bytes, so each file has 220 bytes and the cost of the way there outweighs that
  // of the disk.
  for (const name of names) await writeFile(join(root, name), 'width = 40\n'.repeat(20));
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  authority.admit(root);
  const disk = new NodeFsProvider(root, { policy: qivPathPolicy });
  const client = authority.open(root);
  const view = authority.executorViewFor(root);
  const ways = {
    'by Node.js': (name: string) => readFile(join(root, name)),
    'by the provider': (name: string) => disk.readFile(name),
    'by a client over a port': (name: string) => client.readFile(name),
    'through a view as well': (name: string) => view.readFile(name),
  };
  // Sums per way over all files. The reads are awaited one after another, so no way competes with
  // another for time.
  const times = new Map<string, number>();
  for (const name of names) {
    for (const [way, read] of Object.entries(ways)) {
      const start = performance.now();
      await read(name);
      times.set(way, (times.get(way) ?? 0) + performance.now() - start);
    }
  }
  for (const [way, time] of times) {
    console.log(`${time.toFixed(0).padStart(6)} ms  ${count} small files read ${way}`);
  }
  // Closed before the next measurement gives the same authority directory to another process.
  await authority.close();
  await disk.dispose();
}

async function streamLargeFile(mebibytes: number): Promise<void> {
  // The array of 256 MiB is made in this process, and may still be held when memory is first
  // measured.
  await writeFile(join(root, 'large.bin'), new Uint8Array(mebibytes * MEBIBYTE).fill(7));
  const server = fork(
    join(import.meta.dirname, '../fixtures/file-server.ts'),
    [join(folder, 'authority'), root],
    { serialization: 'advanced' },
  );
  const channel = new NodeFsChannel(processPort(server));
  const base = new NodeFsProviderClient(channel, root);
  const view = composeView({ base, consumer: 'benchmark', policy: qivPathPolicy });
  // A first small request, so that the other process has started and answered before memory and
  // time are taken.
  await view.exists('large.bin');
  // Only there when Node.js runs with `--expose-gc`. Without it, garbage from writing the file can
  // raise the starting value and hide some of the growth.
  globalThis.gc?.();

  const pids = [process.pid, server.pid!];
  const before = pids.map(memoryOf);
  // Starts from the values before, so the growth printed below is never negative.
  const most = [...before];
  const start = performance.now();
  let received = 0;
  for await (const chunk of view.readFileStream('large.bin')) {
    received += chunk.length;
    // Memory is looked at only when the total is an exact multiple of 16 MiB, at most 16 times for
    // 256 MiB. Each look starts `ps` and blocks this process, which counts in the time printed.
    if (received % (16 * MEBIBYTE) > 0) continue;
    for (const [index, pid] of pids.entries()) most[index] = Math.max(most[index]!, memoryOf(pid));
  }
  const time = (performance.now() - start).toFixed(0).padStart(6);
  const [here, there] = most.map((bytes, index) =>
    ((bytes - before[index]!) / MEBIBYTE).toFixed(0),
  );
  console.log(`${time} ms  ${received / MEBIBYTE} MiB streamed from another process`);
  console.log(`            with at most ${here} MiB more held here and ${there} MiB there`);
  channel.close();
}

function memoryOf(pid: number): number {
  // `ps` gives the resident size in KiB: 2048 becomes 2,097,152 bytes.
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) * 1024;
}
