import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { NodeFsProvider } from '../../../disk/provider.ts';
import { qivPathPolicy } from '../../../policy.ts';
import { composeView } from '../../../view/compose-view.ts';
import { withHostContentCalls } from '../content-calls.ts';

const FILES = 20_000;
const FILES_OF_A_FOLDER = 50;

const folder = await mkdtemp(join(tmpdir(), 'qiv-grep-'));
for (let first = 0; first < FILES; first += FILES_OF_A_FOLDER) {
  const parts = join(folder, `area-${first % 20}`, `part-${first}`);
  await mkdir(parts, { recursive: true });
  for (let file = first; file < first + FILES_OF_A_FOLDER; file += 1) {
    const lines = Array.from({ length: 40 }, (_, line) => `width${line} = ${file} * mm`);
    if (file % 100 === 0) lines.push('// Bracket for the lattice');
    await writeFile(join(parts, `${file}.kcl`), lines.join('\n'));
  }
}
await mkdir(join(folder, 'trap'));
await writeFile(join(folder, 'trap', 'a.kcl'), `${'a'.repeat(40)}!`);

const base = new NodeFsProvider(folder);
const view = composeView({ base, consumer: 'bench', policy: qivPathPolicy });
const files = withHostContentCalls(view);

await measure('files listed, as they have no index', () => files.statTree!(''));
await measure('files searched, listing included', () => files.grep!('bracket'));
await measure('files searched by git grep', async () =>
  execFileSync('git', ['grep', '--no-index', '-in', 'bracket'], { cwd: folder }),
);
await measureReadsBesideRunawayMatch();
await base.dispose();
await rm(folder, { recursive: true });

async function measure(what: string, work: () => Promise<unknown>): Promise<void> {
  const start = performance.now();
  await work();
  console.log(`${(performance.now() - start).toFixed(0).padStart(6)} ms  ${FILES} ${what}`);
}

async function measureReadsBesideRunawayMatch(): Promise<void> {
  const outcome: unknown[] = [];
  files.grep!('(a+)+$', { path: 'trap' }).then(
    (result) => outcome.push(result),
    (error: unknown) => outcome.push(error),
  );
  let reads = 0;
  let longest = 0;
  while (outcome.length === 0) {
    const start = performance.now();
    await files.readFile!('trap/a.kcl');
    longest = Math.max(longest, performance.now() - start);
    reads += 1;
  }
  console.log(`${longest.toFixed(1).padStart(6)} ms  the longest of ${reads} reads meanwhile of`);
  console.log(`           ${String(outcome[0])}`);
}
