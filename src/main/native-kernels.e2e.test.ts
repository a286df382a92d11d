import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  canPlayLibrary,
  makePlayedDeployment,
} from '../../packages/plugins/build123d/src/fixtures/deployment.ts';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from './fixtures/driven-app.ts';

const problems = `document.querySelector('.problems').textContent`;

test.runIf(canPlayLibrary)(
  'a person opens a Python model, has its kernel prepared, and later repaired',
  async () => {
    const home = createHomeFolder();
    onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
    const folder = join(home, 'project');
    mkdirSync(folder);
    const saveModel = (name: string) =>
      writeFileSync(
        join(folder, 'box.build123d.py'),
        `from build123d import Box\n\ndef main():\n    box = Box(4, 2, 1)\n    box.label = "${name}"\n    return box\n`,
      );
    saveModel('Crate');
    const delivered = join(home, 'delivered');
    const env = {
      QIV_NATIVE_PACKAGES: delivered,
      QIV_DEPENDENCY_MIRROR: await makePlayedDeployment(join(delivered, 'build123d')),
    };

    const app = await startApp(home, { folder, env });
    onTestFinished(app.quit);
    await app.openModel('box.build123d.py');
    await app.until(`/build123d builds this model.* [\\d.]+ MB/.test(${problems})`);
    await app.click('.problems button.install');
    await app.until(`${partsShown}?.endsWith('Crate')`);

    const closures = join(home, 'data/native-kernels/closures');
    const [closure = ''] = readdirSync(closures);
    const library = join(closures, closure, 'python/lib');
    const [version = ''] = readdirSync(library);
    const packages = join(library, version, 'site-packages');
    writeFileSync(join(packages, 'build123d.py'), 'raise SystemExit(1)');
    rmSync(join(packages, '__pycache__'), { recursive: true });
    // The next kernel host starts a worker of its own. The former one could still build what is saved before its end.
    spawnSync('pkill', ['-9', '-P', String(app.pid), '-f', 'qiv-runtime-host']);
    saveModel('Chest');
    await app.until(`document.querySelector('.problems button.install')?.textContent === 'Repair'`);
    await app.click('.problems button.install');
    await app.until(`${partsShown}.endsWith('Chest')`);
    expect(readFileSync(join(packages, 'build123d.py'), 'utf8')).toContain('def Box');
  },
  600_000, // much is built, started and repaired here
);
