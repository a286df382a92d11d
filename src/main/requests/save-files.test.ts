import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { answerSaveRequests, type SaveRequestOptions } from './save-files.ts';

test('files with a folder of their own go into it, and the next ones beside it', async () => {
  const chosen = mkdtempSync(join(tmpdir(), 'qiv-save-'));
  onTestFinished(() => rmSync(chosen, { recursive: true }));
  const offered: unknown[] = [];
  let save: ((page: unknown, payload: unknown) => unknown) | undefined;
  const shell = {
    dialogs: {
      folder: async ({ startIn }: { startIn?: string }) => {
        offered.push(startIn);
        return chosen;
      },
    },
    handle: (_: string, answer: typeof save) => (save = answer),
  };
  answerSaveRequests({ shell: shell as unknown as SaveRequestOptions['shell'] });
  for (const name of ['arm', 'leg']) {
    const files = [`${name}/${name}.obj`, `${name}/model.mtl`];
    await save!({}, { files: files.map((path) => ({ name: path, bytes: new Uint8Array(1) })) });
    expect(readdirSync(join(chosen, name))).toEqual([`${name}.obj`, 'model.mtl']);
  }
  expect(offered).toEqual([undefined, chosen]);

  // In the person's home folder, each of these would run programs.
  for (const name of [
    'leg/../.zshenv',
    'leg/.git/config',
    'leg/../.config/autostart/x',
    'leg/HEAD',
  ]) {
    const files = ['leg/leg.obj', name].map((path) => ({ name: path, bytes: new Uint8Array(1) }));
    await expect(save!({}, { files }), name).rejects.toThrow('saves no file called');
  }
  expect(readdirSync(chosen)).toEqual(['arm', 'leg']);
  expect(readdirSync(join(chosen, 'leg'))).toEqual(['leg.obj', 'model.mtl']);
});
