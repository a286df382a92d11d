/*
 * Runs the save handler against scripted dialogs and real temporary folders, then looks at what is
 * on disk. A test hands startSaving just the dialogs that it expects to open, gets back the
 * handler that answerSaveRequests registers, and calls it as a page would. A dialog that a test
 * didn't provide would fail the call, so the fakes also pin which dialog is used.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { answerSaveRequests, type SaveRequestOptions } from './save-files.ts';

type Save = (page: unknown, payload: unknown) => Promise<string[] | undefined>;

/**
 * The fake `handle` ignores the channel and keeps the handler, which works because
 * answerSaveRequests registers it before it returns. A new handler also starts with no remembered
 * folder.
 */
function startSaving(dialogs: object): Save {
  let save: Save | undefined;
  const shell = { dialogs, handle: (_: string, answer: Save) => (save = answer) };
  const services = { noteSaved: () => undefined };
  answerSaveRequests({ shell: shell as unknown as SaveRequestOptions['shell'], services });
  return save!;
}

function createFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-save-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('files with a folder of their own go into it, and the next ones beside it', async () => {
  const chosen = createFolder();
  const offered: unknown[] = [];
  const save = startSaving({
    folder: async ({ startIn }: { startIn?: string }) => {
      offered.push(startIn);
      return chosen;
    },
  });
  for (const name of ['arm', 'leg']) {
    const files = [`${name}/${name}.obj`, `${name}/model.mtl`];
    await save({}, { files: files.map((path) => ({ name: path, bytes: new Uint8Array(1) })) });
    expect(readdirSync(join(chosen, name))).toEqual([`${name}.obj`, 'model.mtl']);
  }
  // The second dialog starts in the chosen folder, not in its "arm", because the handler remembers
  // what the dialog gave.
  expect(offered).toEqual([undefined, chosen]);

  // In the person's home folder, each of these would run programs.
  for (const name of [
    'leg/../.zshenv',
    'leg/.git/config',
    'leg/../.config/autostart/x',
    'leg/HEAD',
  ]) {
    const files = ['leg/leg.obj', name].map((path) => ({ name: path, bytes: new Uint8Array(1) }));
    // Names are checked before a dialog opens or a file is written, so one bad name also holds
    // back the good "leg/leg.obj" beside it.
    await expect(save({}, { files }), name).rejects.toThrow('saves no file called');
  }
  expect(readdirSync(chosen)).toEqual(['arm', 'leg']);
  expect(readdirSync(join(chosen, 'leg'))).toEqual(['leg.obj', 'model.mtl']);
});

// The columns are the offered name, what is typed and the resulting name. For "lid.gcode.3mf", a
// typed "klein.3mf" loses its ".3mf" and gets the whole ending.
test.for([
  ['lid.stl', 'klein', 'klein.stl'],
  ['lid.stl', 'klein.', 'klein.stl'],
  ['lid.stl', 'klein.v2', 'klein.v2.stl'],
  ['lid.stl', 'klein.STL', 'klein.STL'],
  ['lid.step', 'klein.stp', 'klein.stp'],
  ['lid.gcode', 'klein.nc', 'klein.nc'],
  ['lid.gcode.3mf', 'klein', 'klein.gcode.3mf'],
  ['lid.gcode.3mf', 'klein.3mf', 'klein.gcode.3mf'],
  ['lid.gcode.3mf', 'klein.gcode', 'klein.gcode.3mf'],
  ['lid.gcode.3mf', 'klein.gcode.3mf', 'klein.gcode.3mf'],
  ['lid.stl', 'a folder', 'a folder.stl'],
  ['lid.stl', 'old', 'old'], // the dialog has asked whether to replace it
] as const)('%s that is called "%s" becomes %s', async ([name, typed, expected]) => {
  const folder = createFolder();
  // A folder of the typed name is nothing to replace, so the ending is still added, unlike for the
  // file "old".
  mkdirSync(join(folder, 'a folder'));
  writeFileSync(join(folder, 'old'), '');
  const save = startSaving({ save: async () => join(folder, typed) });
  const path = join(folder, expected);
  expect(await save({}, { files: [{ name, bytes: Buffer.from('new') }] })).toEqual([path]);
  expect(readFileSync(path, 'utf8')).toBe('new');
});

test('a file is replaced only when the person wants it, also where its ending was not typed', async () => {
  const path = join(createFolder(), 'klein.stl');
  writeFileSync(path, 'old');
  // These are button indexes: 1 is Cancel and 0 is Replace.
  const answers = [1, 0];
  const save = startSaving({
    save: async () => path.slice(0, -'.stl'.length),
    message: async () => answers.shift(),
  });
  const request = { files: [{ name: 'lid.stl', bytes: Buffer.from('new') }] };
  expect(await save({}, request)).toBeUndefined();
  expect(readFileSync(path, 'utf8')).toBe('old');
  expect(await save({}, request)).toEqual([path]);
  expect(readFileSync(path, 'utf8')).toBe('new');
});
