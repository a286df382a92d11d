/*
 * Checks what exportModel and exportDrawing save and what they then tell the person. Most models
 * here are plain objects with just the members that the tested path reads, and a stubbed `qivPage`
 * takes the place of the save dialog. The outcome is read from the first entry of
 * `status.ofOthers`, with its message, warnings and actions. The last test runs a real desktop
 * runtime instead, to compare the bytes of pictures.
 */
import type { SaveFilesRequest } from '@zorlen/page-channels';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startDesktopRuntime } from '../../../packages/desktop-runtime/src/fixtures/start-desktop-runtime.ts';
import { formatsOf, type ExportChoice } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import { noChanges } from '../model/picture-changes.ts';
import { currentPlace } from '../project/place.ts';
import { exportDrawing, exportModel } from './exports.ts';
import { Status } from './status.ts';

const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="9mm" height="9mm"/>';
/**
 * Without `choices`, the format has no options and takes no camera, so the export asks for no
 * edges.
 */
const stl = { target: 'stl', extension: 'stl', title: 'STL', options: {}, isCommon: true };

/**
 * A model's values are taken before its export starts, so a change during the export makes the
 * file old. A drawing's are taken once its picture has been read, which leaves the dialog as the
 * moment to test.
 */
const cases = [
  { kind: 'model', changed: 'never', isOld: false },
  { kind: 'model', changed: 'while it is exported', isOld: true },
  { kind: 'model', changed: 'while the dialog waits', isOld: true },
  { kind: 'drawing', changed: 'never', isOld: false },
  { kind: 'drawing', changed: 'while the dialog waits', isOld: true },
] as const;

test.each(cases)('a $kind that changes $changed is saved with the right words', async (row) => {
  const { kind, changed, isOld } = row;
  const parameters = { changes: valuesOf(60), activeGroup: { value: 'default' } };
  // Called at each moment with its name, it acts at the one that the row names. "never" matches no
  // call, so the width stays 60 instead of becoming 75.
  const change = (when: string) => {
    if (changed === when) parameters.changes = valuesOf(75);
  };
  // The model's sources and the dialog below share this object. The file that is added while the
  // dialog waits must not count as a change of the model, which the rows with "never" prove.
  const files: Record<string, string> = { 'box.scad': 'a' };
  const model = {
    path: 'box.scad',
    parameters,
    firstPicture: { value: { sources: { files } } },
    issues: { value: [] },
    offers: { value: { pictures: [] } },
    finish: (result: Promise<unknown>) => result,
    readPicture: async () => ({ picture: { title: 'Drawing' }, content: drawing }),
    async export() {
      change('while it is exported');
      return { success: true, files: [{ name: 'model.stl', bytes: new Uint8Array() }], issues: [] };
    },
  } as unknown as OpenModel;
  vi.stubGlobal('qivPage', {
    async saveFiles({ files: exported }: SaveFilesRequest) {
      // By the time the dialog opens, the task has to have moved on from "Exporting …" to asking
      // for a place.
      expect(status.ofOthers.value[0]?.message).toMatch(/^Choose where/);
      change('while the dialog waits');
      files['.qiv/parameters/box.scad.json'] = 'b'; // the values from before the export are saved
      return exported.map(({ name }) => name);
    },
  });
  const status = new Status({ readInputs: () => null, isClosed: () => false } as never);
  if (kind === 'drawing') await exportDrawing(model, { view: 'drawing' }, { to: 'svg', status });
  else {
    // Without a sight, exportModel goes through `export` and not through `convert`, which this
    // model lacks.
    const more = { changes: noChanges, findSight: () => undefined, open: () => {} };
    await exportModel(model, stl as never, { status, ...more });
  }
  expect(status.ofOthers.value[0]?.message).toMatch(/^Saved box/);
  const warnings = ['The model has changed since. The file has it as it was.'];
  // Compares the whole list, so an unrelated warning fails the row, too.
  expect(status.ofOthers.value[0]?.warnings).toEqual(isOld ? warnings : []);
});

function valuesOf(width: number) {
  return { activeGroup: 'default', groups: { default: { values: { width } } } };
}

test('a warning of the model doesn’t pass for the reason why its export failed', async () => {
  // The warning stands first on purpose: taking the first issue as the reason would give the wrong
  // message.
  const holes = { severity: 'warning', message: 'The surface of "a.stl" has holes.' };
  const size = { severity: 'error', message: 'The model doesn’t fit.' };
  const model = {
    path: 'a.scad',
    parameters: { activeGroup: { value: 'default' } },
    // The failure is thrown before anything is saved, so this test needs no save dialog.
    export: async () => ({ success: false, issues: [holes, size] }),
  } as unknown as OpenModel;
  const status = new Status({ readInputs: () => null, isClosed: () => false } as never);
  const more = { changes: noChanges, findSight: () => undefined, open: () => {} };
  await exportModel(model, stl as never, { status, ...more });
  expect(status.ofOthers.value[0]?.message).toBe(
    'The export of a.scad failed. The model doesn’t fit.',
  );
});

test('a print program in the project can be looked through, and be had by a browser on another device', async () => {
  const model = {
    path: 'a.scad',
    parameters: { activeGroup: { value: 'default' } },
    firstPicture: { value: undefined },
    issues: { value: [] },
    finish: (result: Promise<unknown>) => result,
    export: async () => ({ success: true, files: [{ name: 'model.gcode' }], issues: [] }),
  } as unknown as OpenModel;
  // The root plus a slash is cut from the saved path: "/home/project/a.gcode" becomes "a.gcode",
  // which can be opened in the project. A path outside the root would get no "Look through it".
  currentPlace.value = { root: '/home/project' } as typeof currentPlace.value;
  // The place is shared by the whole module, so it is cleared even when the test fails.
  onTestFinished(() => void (currentPlace.value = undefined));
  vi.stubGlobal('qivPage', {
    isInOwnBrowser: true,
    saveFiles: async () => ['/home/project/a.gcode'],
  });
  const status = new Status({ readInputs: () => null, isClosed: () => false } as never);
  const more = { changes: noChanges, findSight: () => undefined, open: () => {} };
  await exportModel(model, { ...stl, target: 'gcode' } as never, { status, ...more });
  const titles = status.ofOthers.value[0]?.actions?.map(({ title }) => title);
  expect(titles).toEqual(['Look through it', 'Download it, too']);
});

test('a picture without a hidden part is of the values in its name, which are seen only later', async () => {
  const activeGroup = { value: 'low' };
  // Two different bytes tell the picture as it was read from the one that was changed to match the
  // window.
  const [latest, seen] = [new Uint8Array([1]), new Uint8Array([2])];
  // A conversion gives its files as `data`, which takePicture passes on as `files`.
  const convert = vi.fn(async () => ({ success: true, data: [{ name: 'model.png' }], issues: [] }));
  const model = {
    path: 'tray.scad',
    parameters: { activeGroup },
    firstPicture: { value: undefined },
    issues: { value: [] },
    offers: { value: { formats: [] } },
    finish: (result: Promise<unknown>) => result,
    async readPicture() {
      // The group changes while the picture is being read. Taken before that, the name would be
      // "tray-low" although the content is of "tall".
      activeGroup.value = 'tall';
      return { content: latest };
    },
    convert,
  } as unknown as OpenModel;
  vi.stubGlobal('qivPage', {
    saveFiles: async ({ files }: SaveFilesRequest) => files.map(({ name }) => name),
  });
  const change = vi.fn(async () => seen);
  const sight = { options: {}, changed: { picture: { view: 'model' }, change }, warning: '' };
  const status = new Status({ readInputs: () => null, isClosed: () => false } as never);
  const png = { ...stl, target: 'png' };
  const more = { changes: noChanges, findSight: () => sight, open: () => {} };
  await exportModel(model, png as never, { status, ...more });
  expect(change).toHaveBeenCalledWith(latest);
  // The changed bytes have to reach the conversion, not those that were read.
  expect(convert).toHaveBeenCalledWith(
    expect.objectContaining({ files: [expect.objectContaining({ bytes: seen })] }),
  );
  expect(status.ofOthers.value[0]?.message).toMatch(/^Saved tray-tall.png/);
});

test('a picture has the lines that the window shows, also of a low ridge', async () => {
  // The profile rises 4 over a run of 20, about 11 degrees on each side, so the slopes meet in a
  // crease of only about 23 degrees. An edge that flat is easily missed when lines are guessed
  // from triangles.
  const roof = `export default () =>
    replicad.draw().lineTo([40, 0]).lineTo([20, 4]).close().sketchOnPlane('XZ').extrude(40);`;
  const client = await startDesktopRuntime({ 'roof.replicad.js': roof });
  const document = client.open({ source: { path: 'roof.replicad.js' } });
  const [built, seen] = await Promise.all([document.evaluation(), document.view().read()]);
  if (built.superseded || !built.evaluation.success) throw new Error('it can’t be built');
  if (seen.superseded || !seen.rendering.success) throw new Error('it can’t be seen');
  const formats = formatsOf(built.evaluation, client.capabilities!);
  const bytes = seen.rendering.artifact.content as Uint8Array;
  const files = [{ name: 'model.glb', mimeType: 'model/gltf-binary', bytes }];
  const model = {
    path: 'roof.replicad.js',
    parameters: { activeGroup: { value: 'default' } },
    firstPicture: { value: undefined },
    issues: { value: [] },
    // The runtime takes the target apart from the rest. The rest must be passed on whole, since it
    // carries the request to include the edges.
    export: ({ target, ...more }: ExportChoice) => document.export(target, more),
  } as unknown as OpenModel;
  const saved: SaveFilesRequest['files'][number][] = [];
  vi.stubGlobal('qivPage', {
    async saveFiles({ files: exported }: SaveFilesRequest) {
      saved.push(...exported);
      return exported.map(({ name }) => name);
    },
  });
  const status = new Status({ readInputs: () => null, isClosed: () => false } as never);
  const more = { changes: noChanges, findSight: () => undefined, open: () => {} };
  // One export after the other keeps `saved` in the order of the formats, on which the names and
  // the index below rely.
  for (const format of formats.filter(({ target }) => ['stl', 'png'].includes(target))) {
    await exportModel(model, format, { status, ...more });
  }
  expect(saved.map(({ name }) => name)).toEqual(['roof.stl', 'roof.png']);
  // The picture to compare with is made straight from the GLB of the view, with no options. Equal
  // bytes mean that the export drew the same lines.
  const taken = await client.transcode({ from: 'glb', to: 'png', files });
  if (!taken.success) throw new Error(taken.issues[0]?.message);
  expect(saved[1]!.bytes).toEqual(taken.data[0]!.bytes);
});
