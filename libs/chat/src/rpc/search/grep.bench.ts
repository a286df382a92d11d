// Of the 0.2 s that a search takes once its threads run, the calls for each file (look, open, read and close) take more than
// half, side by side in three threads. Listing the names takes a tenth. The first search also starts the threads.
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  composeView,
  createProviderRpcFileSystem,
  InternalAuthority,
  qivPathPolicy,
} from '@zorlen/filesystem';
import { createRpcDispatcher } from '../dispatcher.ts';

const FILES = 20_000;
const FILES_OF_A_FOLDER = 50;

const temporary = await mkdtemp(join(tmpdir(), 'qiv-tools-'));
const root = join(temporary, 'project');
for (let first = 0; first < FILES; first += FILES_OF_A_FOLDER) {
  const folder = join(root, `area-${first % 20}`, `part-${first}`);
  await mkdir(folder, { recursive: true });
  for (let file = first; file < first + FILES_OF_A_FOLDER; file += 1) {
    const lines = Array.from({ length: 40 }, (_, line) => `width${line} = ${file} * mm`);
    // One file in a hundred holds the searched word, so a search has 200 files to report out of
    // 20,000 and reads the rest for nothing.
    if (file % 100 === 0) lines.push('// Bracket for the lattice');
    await writeFile(join(folder, `${file}.kcl`), lines.join('\n'));
  }
}

/**
 * The authority keeps its directory beside the project, not in it, so that nothing written there
 * is among the files searched.
 */
const authority = new InternalAuthority({ directory: join(temporary, 'authority') });
authority.admit(root);
const base = authority.open(root);
const view = composeView({ base, consumer: 'agent', policy: qivPathPolicy, masked: true });
const { dispatch } = createRpcDispatcher({
  recordFilesFor: undefined as never,
  fileSystemFor: (signal) =>
    createProviderRpcFileSystem(view, { applyEdit: undefined as never, signal }),
});
const { signal } = new AbortController();
const call = (rpcName: string, args: object) =>
  dispatch({ rpcName, args: { ...args } }, { signal });

for (const time of ['the first time', 'again', 'once more']) {
  await measure(`files searched by the agent's grep ${time}`, () =>
    call('grep', { pattern: 'Bracket' }),
  );
  // With `--no-index` git searches a plain folder that is no repository. It exits with 1 when
  // nothing matches, which `execFileSync` throws, so the marked files must be there.
  await measure('files searched by git grep', async () =>
    execFileSync('git', ['grep', '--no-index', '-n', 'Bracket'], { cwd: root }),
  );
}
await measure('files searched for an expression', () => call('grep', { pattern: 'Br[a-c]cket' }));
// One name in ten ends in 7, so 2,000 files match. The pattern has no "/" and therefore applies in
// all folders.
await measure('files looked through for names', () => call('globSearch', { pattern: '*7.kcl' }));
// Closed before the removal, since its directory lies in the temporary folder too.
await authority.close();
await rm(temporary, { recursive: true });

/**
 * Prints whole milliseconds in a column of six characters: 203.6 becomes "   204". What the work
 * returns is dropped, so only a thrown error stops the run.
 */
async function measure(what: string, work: () => Promise<unknown>): Promise<void> {
  const start = performance.now();
  await work();
  console.log(`${(performance.now() - start).toFixed(0).padStart(6)} ms  ${FILES} ${what}`);
}
