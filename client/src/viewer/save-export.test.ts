/*
 * Checks which names saveExport gives to exported files, and the download that it offers in a
 * person's own browser. A stubbed page answers each request with the requested names under
 * "/home", so the returned paths show what was asked for.
 */
import type { SaveFilesRequest } from '@zorlen/page-channels';
import { expect, test, vi } from 'vitest';
import { saveExport, type ExportOrigin } from './save-export.ts';

vi.stubGlobal('qivPage', {
  saveFiles: async ({ files }: SaveFilesRequest) => files.map(({ name }) => `/home/${name}`),
});

/**
 * All of these export "parts/case.scad". A single file takes the model's name, and "case 2.step"
 * avoids the source "Case.step", as case is ignored. Several files go into a folder, where just a
 * first file that starts with "model." is renamed: "Skin.stl" keeps its name.
 */
const cases: readonly [exported: string[], origin: ExportOrigin, saved: string[]][] = [
  [['model.stl'], {}, ['case.stl']],
  [['model.gcode.3mf'], { group: '1004 Šimek' }, ['case-1004-šimek.gcode.3mf']],
  [['model.stl'], { group: 'Dr. Šimek, 2.5 mm' }, ['case-dr-šimek-2,5-mm.stl']],
  [['model.stl'], { group: 'เก้าอี้ 1,5 m' }, ['case-เก้าอี้-1,5-m.stl']],
  [['model.stl'], { group: '+0.2' }, ['case-0,2.stl']],
  [['model.stl'], { group: '-0.2' }, ['case-minus-0,2.stl']],
  [['drawing.svg'], { group: 'Large', drawing: 'Lid, top' }, ['case-large-lid-top.svg']],
  [['model.step'], { sources: ['parts/Case.step'] }, ['case 2.step']],
  [['model.gltf', 'model.bin'], { group: 'XL' }, ['case-xl/case-xl.gltf', 'case-xl/model.bin']],
  [['Skin.stl', 'Core.stl'], {}, ['case/Skin.stl', 'case/Core.stl']],
];

test.each([
  ['boards/Model B v1.2 (maker).STEP', 'Model B v1.2 (maker).stl'],
  ['hook.left.js', 'hook.left.stl'],
  ['arm.replicad.ts', 'arm.stl'],
])('the mesh of %s is saved as %s', async (model, name) => {
  const { paths } = (await saveExport(model, [{ name: 'model.stl', bytes: new Uint8Array() }]))!;
  expect(paths).toEqual([`/home/${name}`]);
});

test.each(cases)('%j of a model with %j are saved as %j', async (exported, origin, saved) => {
  const files = exported.map((name) => ({ name, bytes: new Uint8Array() }));
  const { paths } = (await saveExport('parts/case.scad', files, origin))!;
  expect(paths).toEqual(saved.map((name) => `/home/${name}`));
});

test('who uses another browser, perhaps on a tablet, can have the saved file there, too', async () => {
  const downloads: unknown[] = [];
  // Notes name and address at the moment of the click, so both must be set before it.
  const link = { download: '', href: '', click: () => downloads.push([link.download, link.href]) };
  vi.stubGlobal('document', { createElement: () => link });
  // The flag stays on the shared stub, so a test added below would get the download action too.
  Object.assign(qivPage, { isInOwnBrowser: true });
  const saved = await saveExport('arm.scad', [{ name: 'model.stl', bytes: Buffer.from('solid') }]);
  saved?.actions[0]?.run();
  expect(downloads).toEqual([['arm.stl', expect.stringMatching(/^blob:/)]]);
});
