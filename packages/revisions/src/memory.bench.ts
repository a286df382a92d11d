// How much memory it takes to keep a project of many large files, through the whole service: the peak of each step above
// what the process takes once an empty project is open. Started by itself, it takes the project's size in MB.
//
// On a busy machine, with 2000 MB, the opening took 84 MB more, and switches, merges and restores up to 220 MB. Before trees
// left their bytes in the store, 300 MB took up to 740. Most of this isn't in use after a step: threads that write files keep
// their own memory, and the system's allocator keeps what was freed.
import { randomFillSync } from 'node:crypto';
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { RevisionRequest } from './channel/requests.ts';
import type { RevisionEvent } from './channel/status.ts';
import { createProjectOpener } from './fixtures/open-projects.ts';
import { serveRevisions } from './service/channel.ts';

const megabyte = 1024 * 1024;
const projectMegabytes = Number(process.argv[2] ?? 500);

const residentMegabytes = () => process.memoryUsage.rss() / megabyte;

let empty = 0;

async function report<Result>(name: string, run: () => Promise<Result>): Promise<Result> {
  let peak = residentMegabytes();
  const look = setInterval(() => (peak = Math.max(peak, residentMegabytes())), 5);
  const since = performance.now();
  try {
    return await run();
  } finally {
    clearInterval(look);
    const growth = empty === 0 ? '' : `, ${Math.round(peak - empty)} MB above that`;
    const seconds = ((performance.now() - since) / 1000).toFixed(1);
    console.log(`${name}: ${seconds} s, peak ${Math.round(peak)} MB${growth}`);
  }
}

const around = mkdtempSync(join(tmpdir(), 'qiv-bench-'));
const projects = createProjectOpener(around);

async function open(name: string) {
  const revisions = await projects.open(join(around, name));
  const channel = serveRevisions({
    open: async () => revisions,
    opened: Promise.resolve(revisions),
  });
  return {
    revisions,
    /** Settles with the toast that answers. */
    async ask(request: RevisionRequest): Promise<void> {
      const toast = new Promise<RevisionEvent>((resolve) => {
        const forget = revisions.frames.subscribe((frame) => {
          if (frame.kind !== 'event' || !frame.value.type.startsWith('toast.')) return;
          forget();
          resolve(frame.value);
        });
      });
      await channel.request(request);
      const answer = await toast;
      if (answer.type === 'toast.error') throw new Error(JSON.stringify(answer));
    },
  };
}

/** Files of 1 to 4 MB that can't be compressed. */
function writeScans(folder: string, megabytes: number): void {
  mkdirSync(folder, { recursive: true });
  const bytes = Buffer.alloc(4 * megabyte - 1);
  let left = megabytes * megabyte;
  for (let index = 0; left > 0; index += 1) {
    const size = Math.min(left, megabyte * (1 + (index % 4)) - 1);
    writeFileSync(join(folder, `scan-${index}.bin`), randomFillSync(bytes).subarray(0, size));
    left -= size + 1;
  }
}

try {
  mkdirSync(join(around, 'empty'));
  const nothing = await report('opening of an empty project', () => open('empty'));
  await nothing.revisions.close();
  empty = residentMegabytes();

  const folder = join(around, 'project');
  writeScans(join(folder, 'scans'), projectMegabytes);
  writeFileSync(join(folder, 'model.kcl'), 'width = 1\n');
  console.log(`\n${projectMegabytes} MB in files of 1 to 4 MB`);
  const { revisions, ask } = await report('opening, with the first save', () => open('project'));
  const save = async () => {
    const { status } = await revisions.save();
    if (status !== 'saved') throw new Error(`The save ended as ${status}.`);
  };
  await wait(3000); // files that were written a moment ago are read again

  appendFileSync(join(folder, 'model.kcl'), 'height = 1\n');
  await report('save of an edited text', save);
  appendFileSync(join(folder, 'scans/scan-0.bin'), 'more');
  await report('save of an edited large file', save);
  const requestId = 'bench';
  await report('new branch', () => ask({ type: 'createBranch', requestId, branch: 'side' }));
  await report('switch there', () => ask({ type: 'switch', requestId, branch: 'side' }));
  writeScans(join(folder, 'scans'), projectMegabytes / 2);
  await report('save of half of it, written anew', save);
  await report('switch back', () => ask({ type: 'switch', requestId, branch: 'main' }));
  appendFileSync(join(folder, 'model.kcl'), 'depth = 1\n');
  await report('save of a text', save);
  await report('merge', () => ask({ type: 'mergeBranch', requestId, branch: 'side' }));
  const [, merged] = await revisions.history.log({ limit: 2 });
  await report('restore', () => ask({ type: 'restore', revisionId: merged!.revisionId }));
  await report('look at an earlier point', () => revisions.openRevision(merged!.revisionId));
  await report('undo', () => ask({ type: 'undo' }));
  await report('closing', () => revisions.close());
} finally {
  projects.close();
  rmSync(around, { recursive: true, force: true });
}
