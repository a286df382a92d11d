/*
 * Runs published example models through compareModels and expects the plug-in to give what plain
 * Python gives. The paths are gathered once, when the module loads, and a single comparison serves
 * all the assertions.
 */
import { readdirSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';
import { compareModels, findDifferences } from './fixtures/compare-models.ts';
import { canUseLibrary, prepareMilliseconds } from './fixtures/prepared-library.ts';

const folder = fileURLToPath(new URL('fixtures/published', import.meta.url));
/**
 * Paths are relative to the folder, so Python files below its own src/ are left out. Sorting makes
 * the order independent of the file system.
 */
const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' })
  .filter((path) => path.endsWith('.py') && !path.startsWith('src/'))
  .toSorted();

test.runIf(canUseLibrary)(
  'models in the forms in which people publish theirs are what plain Python makes of them',
  async () => {
    // Silences the console and records it: exactly one message may be logged in the whole run.
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    const compared = await compareModels(folder, paths);
    const told = "knob.stl and out/knob.step aren't kept. «Export …» saves the model.";
    expect(log.mock.calls).toEqual([[told]]);
    // A model that fails in plain Python gives no yardstick, so this comes before the differences.
    expect(compared.filter(({ plain }) => 'error' in plain)).toEqual([]);
    expect(
      compared.flatMap((one) => findDifferences(one).map((text) => `${one.path} ${text}`)),
    ).toEqual([]);
    const named = Object.fromEntries(compared.map(({ path, picture }) => [path, picture]));
    // Gives tyre, rim, tyre 2, rim 2 and so on up to rim 4: eight names after body.
    const wheels = ['', ' 2', ' 3', ' 4'].flatMap((number) => [`tyre${number}`, `rim${number}`]);
    expect(named).toMatchObject({
      'car.py': { names: ['body', ...wheels] },
      'named_parts.py': { names: ['case', 'lid'] },
      'show.py': { names: ['part'] },
    });
  },
  prepareMilliseconds,
);
