/*
 * Takes a Python model through the application: its kernel is installed from a library prepared
 * beforehand, then broken on disk and repaired. Each stage waits for what the window shows, and
 * the part's label tells which save of the model was built.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  canUseLibrary,
  copyPreparedLibrary,
} from '../../packages/plugins/build123d/src/fixtures/prepared-library.ts';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from './fixtures/driven-app.ts';

/**
 * An expression for the page, put into the conditions below and evaluated there.
 */
const problems = `document.querySelector('.problems').textContent`;

test.runIf(canUseLibrary)(
  'a person opens a Python model, has its kernel prepared, and later repaired',
  async () => {
    const home = createHomeFolder();
    onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
    const folder = join(home, 'project');
    mkdirSync(folder);
    // The name becomes the box's label, so a new name makes a new build visible.
    const saveModel = (name: string) =>
      writeFileSync(
        join(folder, 'box.build123d.py'),
        `from build123d import Box\n\ndef main():\n    box = Box(4, 2, 1)\n    box.label = "${name}"\n    return box\n`,
      );
    saveModel('Crate');
    const [store, made] = ['native-kernels', 'native-manifests'].map((name) =>
      join(home, 'data', name),
    );
    // Has to be in place before the application starts, so that the install finds the library in
    // its data folder.
    await copyPreparedLibrary({ store: store!, made: made! });

    const app = await startApp(home, { folder });
    onTestFinished(app.quit);
    await app.openModel('box.build123d.py');
    await app.until(`/build123d builds this model.* [\\d.]+ MB/.test(${problems})`);
    await app.click('.problems button.install');
    await app.until(`${partsShown}?.endsWith('Crate')`);

    const closures = join(store!, 'closures');
    // There are two where a script of the worker has changed since the library was prepared for the tests.
    const strays = readdirSync(closures).map((name) => join(closures, name, 'qiv-worker/numpy.py'));
    // A `numpy.py` that exits at once breaks the worker that imports it in place of the real
    // module.
    for (const stray of strays) writeFileSync(stray, 'raise SystemExit(1)');
    spawnSync('pkill', ['-9', '-P', String(app.pid), '-f', 'qiv-runtime-host']); // the next one starts a worker of its own
    await app.until(`document.querySelector('.problems button.install')?.textContent === 'Repair'`);
    await app.click('.problems button.install');
    await app.until(`document.querySelector('.problems button.install') === null`);
    // `Crate` could still be showing from before the damage; `Chest` can only come from the
    // repaired kernel.
    saveModel('Chest');
    await app.until(`${partsShown}.endsWith('Chest')`);
    // One stray gone is enough, since a closure that isn't in use may keep its own.
    expect(strays.every((stray) => existsSync(stray))).toBe(false);
  },
  900_000, // the library may have to be prepared first
);
