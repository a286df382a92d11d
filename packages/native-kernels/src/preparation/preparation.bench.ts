/*
 * Times two things on real folders: preparing one archive of 25,000 files beside unpacking the
 * same archive with tar, and asking a fresh host whether twenty sealed closures can launch. Both
 * measurements share one temporary folder and one signal that nobody aborts, and they run in turn,
 * so neither slows the other. The results are printed and held to no limit; only a state other
 * than ready ends the run with an error.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createRandom, fastestOf } from '@zorlen/core/testing';
import { dependencyFile, linuxHost, pluginOf, tarGzip } from './fixtures/plugin-of.ts';
import { createPreparationHost } from './host.ts';

const FILES = 25_000;
const CLOSURES = 20;

const folder = await mkdtemp(join(tmpdir(), 'qiv-bench-'));
const { signal } = new AbortController();
try {
  await measureUnpacking();
  await measureStart();
} finally {
  // Runs after a failed measurement too, as the folder holds an unpacked tree for each round.
  await rm(folder, { recursive: true });
}

/** Against the system's own program, which checks no digests and writes no receipt. */
async function measureUnpacking(): Promise<void> {
  const random = createRandom(1);
  // The remainder spreads the files over 500 folders of 50 each: file 501 becomes lib/1/501.py.
  const members = Array.from({ length: FILES }, (_, index) => ({
    name: `lib/${index % 500}/${index}.py`,
    text: `value = ${random(1_000_000)}\n`.repeat(random(500)),
  }));
  const bytes = await tarGzip(...members);
  const archive = join(folder, 'library.tar.gz');
  await writeFile(archive, bytes);
  const origin = { kind: 'packagePath', path: 'library.tar.gz' } as const;
  const library = { format: 'tar.gz', destination: 'library', unpackedByteLength: 1e9 } as const;
  const file = dependencyFile({ name: 'library.tar.gz', bytes, origin, ...library });
  const plugins = [pluginOf({ runtime: [file] }, { directory: folder })];
  let round = 0;
  const [plain, prepared] = await fastestOf(
    async () => {
      const target = join(folder, `plain-${(round += 1)}`);
      await mkdir(target);
      execFileSync('tar', ['xzf', archive, '-C', target]);
    },
    async () => {
      // A store used twice would already hold the closure, so each round gets a new one. Both
      // contestants raise the same counter, which is harmless because their prefixes differ.
      const store = join(folder, `store-${(round += 1)}`);
      const options = { plugins, store, qivVersion: '1', indicators: linuxHost };
      const state = await createPreparationHost(options).prepare({
        package: '@test/small',
        signal,
      });
      if (state.status !== 'ready') throw new Error(JSON.stringify(state));
    },
  );
  console.log(
    `${FILES} files prepared: ${prepared!.toFixed(0)} ms; unpacked by tar alone: ${plain!.toFixed(0)} ms`,
  );
}

/** What the start of the application reads of closures with thousands of files. */
async function measureStart(): Promise<void> {
  const files = Array.from({ length: 2000 }, (_, index) => ({
    name: `${index}`,
    text: `${index}`,
  }));
  const bytes = await tarGzip(...files);
  await writeFile(join(folder, 'small.tar.gz'), bytes);
  const origin = { kind: 'packagePath', path: 'small.tar.gz' } as const;
  const names = Array.from({ length: CLOSURES }, (_, index) => `runtime-${index}`);
  const place = { format: 'tar.gz', destination: 'small', origin } as const;
  // All twenty dependencies pin the same bytes, but the dependency's name goes into the closure
  // integrity, so each gets a closure of its own.
  const dependencies = names.map((name) => [name, [dependencyFile({ name, bytes, ...place })]]);
  const launchSet = () => ['small/0'];
  const plugins = [pluginOf(Object.fromEntries(dependencies), { directory: folder, launchSet })];
  const options = { plugins, store: join(folder, 'start'), qivVersion: '1', indicators: linuxHost };
  await createPreparationHost(options).prepare({ package: '@test/small', signal });
  const [inspected] = await fastestOf(async () => {
    // A new host for each round, as at a real start; the preparation above stays outside the
    // measured time.
    const state = await createPreparationHost(options).inspectLaunch({ package: '@test/small' });
    if (state.status !== 'ready') throw new Error(state.status);
  });
  console.log(`${CLOSURES} closures found at the start: ${inspected!.toFixed(1)} ms`);
}
