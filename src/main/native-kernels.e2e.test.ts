import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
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
    const packages = join(home, 'packages');
    const env = {
      QIV_NATIVE_PACKAGES: packages,
      QIV_DEPENDENCY_MIRROR: await makePlayedDeployment(join(packages, 'build123d')),
    };

    const app = await startApp(home, { folder, env });
    onTestFinished(app.quit);
    await app.openModel('box.build123d.py');
    await app.until(`/build123d builds this model.* [\\d.]+ MB/.test(${problems})`);
    await app.click('.problems button.install');
    await app.until(`${partsShown}?.endsWith('Crate')`);
    saveModel('Chest');
    await app.until(`${partsShown}.endsWith('Chest')`);
    await app.quit();

    const closures = join(home, 'data/native-kernels/closures');
    const [closure = ''] = readdirSync(closures);
    const library = join(closures, closure, 'python/lib');
    const [version = ''] = readdirSync(library);
    writeFileSync(join(library, version, 'site-packages/build123d.py'), 'raise SystemExit(1)');
    rmSync(join(library, version, 'site-packages/__pycache__'), { recursive: true });
    const again = await startApp(home, { folder, env });
    onTestFinished(again.quit);
    await again.until(
      `document.querySelector('.problems button.install')?.textContent === 'Repair'`,
    );
    await again.click('.problems button.install');
    await again.until(`${partsShown}?.endsWith('Chest')`);
    expect(await again.inPage(problems)).toBe('');
  },
);
