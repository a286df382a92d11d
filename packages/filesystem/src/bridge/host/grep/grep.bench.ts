// Of the 0.2 s that a search takes once its threads run, the calls for each file (look, open, read and close) take more than
// half, side by side in three threads. Listing the names takes a tenth. The first search also starts the threads.
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { InternalAuthority } from '../../../served/internal-authority.ts';
import { withHostContentCalls } from '../content-calls.ts';

/**
 * Has to be a multiple of the files per folder, as each round of the loop writes a full folder:
 * 20,000 / 50 = 400 folders.
 */
const FILES = 20_000;
const FILES_OF_A_FOLDER = 50;

const temporary = await mkdtemp(join(tmpdir(), 'qiv-grep-'));
const folder = join(temporary, 'project');
for (let first = 0; first < FILES; first += FILES_OF_A_FOLDER) {
  const parts = join(folder, `area-${first % 20}`, `part-${first}`);
  await mkdir(parts, { recursive: true });
  for (let file = first; file < first + FILES_OF_A_FOLDER; file += 1) {
    const lines = Array.from({ length: 40 }, (_, line) => `width${line} = ${file} * mm`);
    // One file in a hundred gets this line, so 200 files match. The searches ask for "bracket" in
    // lower case and find it because case is ignored by default.
    if (file % 100 === 0) lines.push('// Bracket for the lattice');
    await writeFile(join(parts, `${file}.kcl`), lines.join('\n'));
  }
}
await mkdir(join(folder, 'trap'));
// The "!" keeps the run of 40 letters from ending the line, so `(a+)+$` fails only after trying a
// vast number of ways to split the run.
await writeFile(join(folder, 'trap', 'a.kcl'), `${'a'.repeat(40)}!`);

const authority = new InternalAuthority({ directory: join(temporary, 'authority') });
authority.admit(folder);
const files = withHostContentCalls(authority.executorViewFor(folder));

for (const time of ['the first time', 'again', 'once more']) {
  await measure(`files searched ${time}`, () => files.grep!('bracket'));
  // `--no-index` lets git search a folder that is no repository, and `-i` ignores case as the grep
  // above does.
  await measure('files searched by git grep', async () =>
    execFileSync('git', ['grep', '--no-index', '-in', 'bracket'], { cwd: folder }),
  );
}
await measure('files searched for an expression', () => files.grep!('\\bbr[a-c]cket'));
await measure('files listed with their stats', () => files.statTree!(''));
await measure('files listed without them', () => files.listTree!(''));
await measureReadsBesideRunawayMatch();
// Comes before the removal, since the authority's directory lies inside the temporary one.
await authority.close();
await rm(temporary, { recursive: true });

async function measure(what: string, work: () => Promise<unknown>): Promise<void> {
  const start = performance.now();
  await work();
  console.log(`${(performance.now() - start).toFixed(0).padStart(6)} ms  ${FILES} ${what}`);
}

async function measureReadsBesideRunawayMatch(): Promise<void> {
  const outcome: unknown[] = [];
  // Not awaited, so that reads can go on beside it. Success and failure both land in `outcome`,
  // which is what ends the loop below.
  files.grep!('(a+)+$', { path: 'trap' }).then(
    (result) => outcome.push(result),
    (error: unknown) => outcome.push(error),
  );
  let reads = 0;
  let longest = 0;
  while (outcome.length === 0) {
    const start = performance.now();
    // Awaiting each read also gives the grep's callbacks their turn; a loop without it would never
    // see the outcome.
    await files.readFile!('trap/a.kcl');
    // The longest read tells more than an average: had the match held up this thread, a single
    // read would show it.
    longest = Math.max(longest, performance.now() - start);
    reads += 1;
  }
  console.log(`${longest.toFixed(1).padStart(6)} ms  the longest of ${reads} reads meanwhile of`);
  console.log(`           ${String(outcome[0])}`);
}
