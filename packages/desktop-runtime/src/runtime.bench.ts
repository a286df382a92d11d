// Prints how long a kernel host takes from an edit of a small script to its new picture, without what the
// script and its kernel do themselves, how much memory each edit costs, and how often the script ran.
import { setTimeout as wait } from 'node:timers/promises';
import { scriptBundler } from '@zorlen/bundler-plugin';
import { defineKernel, type KernelOperations } from '@zorlen/runtime';
import { createUtilityRuntimeClient } from '@zorlen/runtime/client';
import { createDocumentWorkerDispatcher } from '@zorlen/runtime/host';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { wrapMessagePort } from '@zorlen/rpc';

const edits = 200;
const triangles = new Uint8Array(100_000).fill(1);
/**
 * Milliseconds spent in the script and the kernel since the current edit began: measured adds to
 * it, and measure deducts it from the edit's time.
 */
let ownWork = 0;
let runs = 0;

const operations: KernelOperations<null, unknown> = {
  initialize: () => null,
  describe: async () => ({ success: false, issues: [] }),
  async evaluate({ entryPath, parameters }, { bundler, execute }) {
    const bundle = await bundler.bundle(entryPath);
    if (!bundle.success) throw new Error(bundle.issues[0]?.message);
    // Counts executions, not edits, so a result that is reused leaves the number as it was.
    runs += 1;
    const run = await execute(bundle.code);
    if (!run.success) throw new Error(run.issues[0]?.message);
    const { main } = run.value as { main(values: unknown): unknown };
    return { handle: measured(() => main(parameters)) };
  },
  render: () => ({ content: measured(() => triangles.slice()) }),
  export: async () => ({ files: [{ name: 'a.txt', mimeType: 'text/plain', bytes: triangles }] }),
};
const kernel = defineKernel({
  id: 'script',
  extensions: ['ts'],
  version: '1',
  sourceIdentity: 'bundle',
  views: { model: { title: 'Model', mimeType: 'model/gltf-binary' } },
  exports: { text: { title: 'Text', mimeType: 'text/plain', extension: 'txt' } },
  operations: async () => operations as KernelOperations,
});

/**
 * Host and client share this process, which is why the kernel and the measuring loop can both
 * reach ownWork, and why the memory figure covers both ends.
 */
const { port1, port2 } = new MessageChannel();
const host = createDocumentWorkerDispatcher({
  port: wrapMessagePort(port1),
  runtime: { plugins: [scriptBundler()], kernels: [kernel()] },
  openFileSystem: () => adaptInlineFileSystem(new MemoryFileSystem()),
});
const client = createUtilityRuntimeClient({
  origin: 'bench',
  wrappedPort: wrapMessagePort(port2),
});

/**
 * Each width gives another text, though not always another result: 4 / 7 up to 10 / 7 all round to
 * 1.
 */
const scriptOf = (width: number) => `
  import { round } from './round.ts';
  export const defaultParams = { height: 2 };
  export function main({ height = 2 }) { return [round(${width} / 7), height]; }
`;
const stageOf = (width: number) => ({ 'model.ts': scriptOf(width) });
const helper = 'export const round = (value: number) => Math.round(value);';
/**
 * round.ts is staged just here; later updates stage model.ts alone and rely on the helper staying.
 */
const document = client.open({
  source: { path: 'model.ts' },
  stage: { ...stageOf(0), 'round.ts': helper },
});
const view = document.view();
await show();

await measure('an edit of the script', (edit) => document.update({ stage: stageOf(edit) }));
// The width stays at the 200 where the measurement before ended, so the comment alone differs from
// edit to edit.
await measure('an edit of a comment', (edit) =>
  document.update({ stage: { 'model.ts': `${scriptOf(edits)}// ${edit}` } }),
);
await measure('another parameter', (edit) => document.update({ parameters: { height: edit } }));
await measure('an export', async () => {
  const exported = await document.export('txt');
  if (!exported.success) throw new Error(exported.issues[0]?.message);
});

await client.terminate();
host.dispose('done');
port1.close();

async function measure(title: string, update: (edit: number) => Promise<unknown>): Promise<void> {
  const times: number[] = [];
  const before = await usedMemory();
  runs = 0;
  for (let edit = 1; edit <= edits; edit += 1) {
    ownWork = 0;
    const start = performance.now();
    await update(edit);
    await show();
    times.push(performance.now() - start - ownWork);
  }
  // A growth of 20,480,000 bytes over 200 edits, for example, is 100 KiB each.
  const memory = ((await usedMemory()) - before) / edits / 1024;
  // Of 200 sorted times, index 100 is the 101st, the upper of the two in the middle.
  times.sort((a, b) => a - b);
  console.log(
    `${title}: ${times[edits / 2]!.toFixed(1)} ms in the middle, ${times.at(-1)!.toFixed(1)} ms at most, ${memory.toFixed(0)} KiB each, ${runs} runs`,
  );
}

async function show(): Promise<void> {
  const outcome = await view.read();
  // A read that a newer state has overtaken is repeated, so that the clock stops at a current
  // picture.
  if (outcome.superseded) return show();
  if (!outcome.rendering.success) throw new Error(outcome.rendering.issues[0]?.message);
}

/**
 * Times synchronous work alone: a promise would be returned before its work is done. If the work
 * throws, nothing is added.
 */
function measured<Result>(work: () => Result): Result {
  const start = performance.now();
  const result = work();
  ownWork += performance.now() - start;
  return result;
}

async function usedMemory(): Promise<number> {
  await wait(50); // what was sent last is still on its way
  globalThis.gc?.();
  // Without Node's --expose-gc there is no gc to call, and heapUsed includes garbage. external
  // adds memory outside the heap, such as the bytes of typed arrays.
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
