/*
 * Measures how long the event loop of this process is held up while other programs add and then
 * remove 20,000 files below a watched folder. The files are first built beside the watched
 * project, so that building them tells nothing. Both measurements share one watch and one set of
 * told events, and so run one after the other.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { NodeFsProvider } from '../provider.ts';

const FILES = 20_000;
const FILES_OF_A_FOLDER = 50;

const folder = await mkdtemp(join(tmpdir(), 'qiv-watch-'));
const source = join(folder, 'source');
const project = join(folder, 'project');
await mkdir(project);
// 20,000 files at 50 to a folder make 400 folders. As first grows by 50, its remainder by 20 is 0
// and 10 in turn.
for (let first = 0; first < FILES; first += FILES_OF_A_FOLDER) {
  const parts = join(source, `area-${first % 20}`, `part-${first}`, 'src');
  await mkdir(parts, { recursive: true });
  for (let file = first; file < first + FILES_OF_A_FOLDER; file += 1) {
    await writeFile(join(parts, `${file}.kcl`), `width = ${file}`);
  }
}

const told = new Set<string>();
const files = new NodeFsProvider(project);
await files.watch({ paths: [''], recursive: true }, (event) => {
  if (event.type === 'reset') told.add(event.type);
  if ('path' in event && event.path.endsWith('.kcl')) told.add(`${event.type} ${event.path}`);
});
await measure(`${FILES} files land`, 'cp', ['-r', source, join(project, 'parts')]);
await measure(`${FILES} files go`, 'rm', ['-r', join(project, 'parts')]);
await files.dispose();
await rm(folder, { recursive: true });

/** Another program changes the project, while this event loop would have other things to do. */
async function measure(name: string, command: string, args: string[]): Promise<void> {
  told.clear();
  const pauses = monitorEventLoopDelay({ resolution: 1 });
  pauses.enable();
  // Waiting for the exit leaves the event loop free to hear events meanwhile. The lag counts the
  // time from then on.
  await once(spawn(command, args, { stdio: 'inherit' }), 'exit');
  const start = performance.now();
  while (told.size < FILES && !told.has('reset')) await wait(1);
  const lag = (performance.now() - start).toFixed(0);
  pauses.disable();
  // The histogram counts in nanoseconds, so 12,300,000 is shown as 12 ms.
  const pause = (pauses.max / 1e6).toFixed(0).padStart(4);
  const outcome = told.has('reset') ? 'a reset' : 'each one';
  console.log(
    `${name.padEnd(20)} longest pause ${pause} ms; told ${outcome}, done ${lag} ms later`,
  );
}
