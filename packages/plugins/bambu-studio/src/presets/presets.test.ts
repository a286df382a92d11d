/*
 * Runs the finding, loading, merging and choosing of presets against real files in a temporary
 * folder. Each test that writes files uses its own subfolder, so that bundles and installations
 * don't mix. The tests go from the installation through the library to the catalog and the picks
 * made from it. Small shell scripts play the part of programs that fail or name no version.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, assert, describe, expect, test } from 'vitest';
import { installStandIn, writePresets } from '../testing/index.ts';
import { matchesPrinterModel } from '../choices.ts';
import { loadBambuStudioCatalog } from './catalog.ts';
import { candidates, layoutOf, readVersion } from './installation.ts';
import { openBambuPresets } from './library.ts';
import { pickFilament, resolveBambuStudioSelection } from './picks.ts';

/**
 * Made while the module loads and not in a hook, because the body of a `describe` below already
 * writes into it before any test runs.
 */
const folder = mkdtempSync(join(tmpdir(), 'qiv-presets-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const x1c = 'Bambu Lab X1 Carbon 0.4 nozzle';

describe('an installation', () => {
  test('is looked for on the PATH', () => {
    // The two colons in a row make an empty part, which must not become a candidate.
    assert.deepEqual(candidates({ PATH: '/usr/bin::/opt/bs' }, '/home/me', 'linux'), [
      '/usr/bin/bambu-studio',
      '/opt/bs/bambu-studio',
    ]);
  });

  test('has its presets in the first of three places', () => {
    const place = join(folder, 'places');
    const executable = join(place, 'bin', 'bambu-studio');
    // Goes from the last place looked at to the first. Folders made earlier stay, so each round
    // shows that the new one wins over those before it.
    for (const found of ['share/BambuStudio', 'bin/resources', 'Resources']) {
      mkdirSync(join(place, found, 'profiles'), { recursive: true });
      assert.deepEqual(layoutOf(executable), { executable, resourcesDir: join(place, found) });
    }
    // No "profiles" folder lies near this path, so there is no layout.
    assert.isUndefined(layoutOf(join(folder, 'nowhere', 'bambu-studio')));
  });

  test('tells its version, and is asked again after it failed', async () => {
    const { executable } = installStandIn(join(folder, 'version'));
    assert.equal(await readVersion(executable), '02.00.00.95');
    const broken = join(folder, 'broken');
    writeFileSync(broken, '#!/bin/sh\nexit 1\n', { mode: 0o755 });
    // The script exits with an error and prints nothing, which gives undefined and must not be
    // remembered.
    assert.isUndefined(await readVersion(broken));
    // Rewriting keeps the file's mode, so it can still be run. "hello" holds no version, hence
    // "unknown".
    writeFileSync(broken, '#!/bin/sh\necho hello\n');
    assert.equal(await readVersion(broken), 'unknown');
  });
});

describe('presets', () => {
  // Marks a preset with `instantiation`, without which the catalog would leave it out; presets
  // that serve only as parents don't need it.
  const machine = (values: object = {}) => ({ instantiation: 'true', ...values }) as const;
  const open = (name: string, machines: Parameters<typeof writePresets>[1]['machine']) => {
    const resourcesDir = join(folder, name);
    writePresets(join(resourcesDir, 'profiles'), { machine: machines, process: {}, filament: {} });
    // The executable may be empty, since opening presets only reads files and starts nothing.
    return openBambuPresets({ executable: '', resourcesDir });
  };

  test('inherit, and what they include wins over what they inherit', async () => {
    // B sets all three values, C then covers `c` and `own`, and A covers `own` again. That leaves
    // b from B, c from C and own from A.
    const { resolve } = await open('inherit', {
      B: { b: 'B', c: 'B', own: 'B' },
      C: { c: 'C', own: 'C' },
      A: machine({ inherits: 'B', include: ['C'], own: 'A' }),
    });
    const resolved = resolve('machine', 'A');
    assert.include(resolved, { b: 'B', c: 'C', own: 'A', name: 'A' });
    assert.doesNotHaveAnyKeys(resolved, ['inherits', 'include']);
  });

  test('in a cycle are named, and left out of the catalog', async () => {
    // A is its own parent: the second visit finds "A" in the trail and names it as the one that
    // needs it.
    const { resolve } = await open('cycle', { A: machine({ inherits: 'A' }), D: machine() });
    expect(() => resolve('machine', 'A')).toThrow(
      'Bambu Studio has no machine preset "A" (needed by "A").',
    );
    // Asked for directly, the trail is empty, so the message has no "needed by".
    expect(() => resolve('machine', 'Z')).toThrow('Bambu Studio has no machine preset "Z".');
    // The same bundle goes through the catalog, where the failure of A must not take D with it.
    const { printers } = await loadBambuStudioCatalog({
      executable: '',
      resourcesDir: join(folder, 'cycle'),
    });
    assert.deepEqual(
      printers.map(({ name }) => name),
      ['D'],
    );
  });

  test('come from the newer of two bundles', async () => {
    const [resourcesDir, dataDir] = [join(folder, 'old'), join(folder, 'new')];
    const of = (name: string) => ({ machine: { [name]: machine() }, process: {}, filament: {} });
    // The second part decides, 1 against 0, although the last part of the older version is the
    // greater one.
    writePresets(join(resourcesDir, 'profiles'), of('old'), '02.00.00.10');
    writePresets(join(dataDir, 'system'), of('new'), '02.01.00.00');
    const { system } = await openBambuPresets({ executable: '', resourcesDir, dataDir });
    // Only the newer bundle is used; the two aren't merged.
    assert.deepEqual([...system.machine.keys()], ['new']);
    // Without an index in any root, opening fails with a code instead of giving an empty library.
    const absent = { executable: '', resourcesDir: join(folder, 'absent') };
    await expect(openBambuPresets(absent)).rejects.toMatchObject({
      code: 'BAMBU_STUDIO_UNAVAILABLE',
    });
  });
});

describe('the catalog', () => {
  const { executable, resourcesDir } = installStandIn(join(folder, 'catalog'));
  const dataDir = join(folder, 'data');
  const mine = join(dataDir, 'user', '1234', 'machine');
  mkdirSync(mine, { recursive: true });
  // Has no name inside, so the catalog must take it from the file. Its only link to the system's
  // printer is `inherits`.
  writeFileSync(join(mine, 'My X1.json'), JSON.stringify({ inherits: x1c }));
  // Not valid JSON; it must be passed over without harm to the preset beside it.
  writeFileSync(join(mine, 'spoilt.json'), '{');
  const load = () =>
    loadBambuStudioCatalog(
      { executable, resourcesDir, dataDir },
      { model: 'X1C', nozzleDiameter: 0.4 },
    );

  test('lists what suits a printer, also the person’s own', async () => {
    const { printers, processes } = await load();
    // The order matters too: system presets come before the person's own.
    assert.deepEqual(
      printers.map(({ name, source }) => [name, source]),
      [
        [x1c, 'system'],
        ['My X1', 'user'],
      ],
    );
    // "My X1" gets into the list through its ancestor, as a system preset can't know the person's
    // names.
    assert.includeMembers([...processes[0]!.compatiblePrinters!], [x1c, 'My X1']);
  });

  test('gives presets to those who name none', async () => {
    const catalog = await load();
    // Slot 1 is found by its profile id. Slot 2 tells nothing, so it falls back to PLA, where the
    // generic preset ranks first.
    const hints = { model: 'X1C', materials: [{ slot: 1, profileId: 'GFA00' }, { slot: 2 }] };
    assert.deepEqual(resolveBambuStudioSelection(catalog, hints), {
      printer: x1c,
      process: '0.20mm Standard @BBL X1C',
      filaments: ['Bambu PLA Basic @BBL X1C', 'Generic PLA @BBL X1C'],
      plate: 'textured-pei',
    });
    // The hint "fine" moves the process to another layer height, and the named plate replaces the
    // default one.
    const fine = resolveBambuStudioSelection(
      catalog,
      { ...hints, preset: 'fine' },
      { plate: 'cool' },
    );
    assert.include(fine, { process: '0.12mm Fine @BBL X1C', plate: 'cool' });
    // The type is given in small letters, and the message shows it in the capitals used for the
    // comparison.
    expect(() => pickFilament(catalog, x1c, { materialId: 'petg' })).toThrow(
      `Bambu Studio has no PETG filament preset for ${x1c}.`,
    );
    // The hints have no nozzle diameter, so the message names the default of 0.4.
    expect(() => resolveBambuStudioSelection(catalog, { ...hints, model: 'A1' })).toThrow(
      'Bambu Studio has no printer preset for A1 with a 0.4 mm nozzle.',
    );
  });

  // A short name must fit the whole model and not just its beginning: "A1" isn't the "A1 mini",
  // and "X1" isn't the "X1 Carbon".
  test.for([
    ['X1C', 'Bambu Lab X1 Carbon', true],
    ['A1 mini', 'Bambu Lab A1 mini', true],
    ['A1', 'Bambu Lab A1 mini', false],
    ['X1', 'Bambu Lab X1 Carbon', false],
  ] as const)('%s is the %s: %s', ([model, name, isSame]) => {
    assert.equal(matchesPrinterModel(model, name), isSame);
  });
});
