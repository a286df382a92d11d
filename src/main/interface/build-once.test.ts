/*
 * Runs buildOnce on a temporary folder with one source and one output, and counts how often it
 * calls the build. The test waits until a record is kept, then makes one change at a time and
 * expects exactly one build after each, so that no change hides behind the one before.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { buildOnce } from './build-once.ts';

test('builds again when what it was made from has changed, or something is missing', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-build-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const sources = join(folder, 'sources');
  mkdirSync(sources);
  const input = join(sources, 'page.ts');
  const output = join(folder, 'page.js');
  writeFileSync(input, '1');
  const build = vi.fn(async () => {
    writeFileSync(output, 'built');
    // The folder is an input beside its file: a new style.css changes the folder's time, though no
    // list names it.
    return { inputs: [sources, input], outputs: [output] };
  });
  const begin = async () => {
    build.mockClear();
    await buildOnce(join(folder, 'built.json'), build);
    return build.mock.calls.length;
  };
  // What has just been saved may be saved again within the same moment, so it isn't trusted yet.
  const untilKept = () => expect.poll(begin, { timeout: 60_000 }).toBe(0);

  expect(await begin()).toBe(1);
  await untilKept();
  const changes = [
    () => writeFileSync(input, '2'),
    () => writeFileSync(join(sources, 'style.css'), ''),
    () => rmSync(output),
    () => writeFileSync(join(folder, 'built.json'), '{"times":'),
  ];
  for (const change of changes) {
    change();
    expect(await begin()).toBe(1);
    await untilKept();
  }
});
