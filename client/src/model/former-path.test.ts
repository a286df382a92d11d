import { mkdtempSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { signal } from '@preact/signals';
import { eventually } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import { parameterEntryPath } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import { beginningOf } from './beginnings.ts';
import { followFormerPath } from './former-path.ts';

test('finds the values of a model under the name that it had before, once the history knows it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-former-'));
  const write = (path: string, text = '') => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  const record = (values: object) =>
    JSON.stringify({ activeGroup: 'a', groups: { a: { values } } });
  write('parts/tray.scad');
  write('old/clip.scad');
  write(parameterEntryPath('old/clip.scad'), record({ wall: 6 }));
  write(parameterEntryPath('lid.scad'), record({ wall: 7 })); // deleted, and never this model

  const asked: string[] = [];
  let names: string[] = [];
  let text = 'tray();';
  const head = (headRevisionId: string) => ({ headRevisionId }) as never;
  const status = signal(head('1'));
  const readAgain: (() => Promise<void>)[] = [];
  const told: (string | undefined)[] = [];
  // Each look tells once, also when it finds nothing. So the test waits for a longer list, as the
  // value alone may be `undefined` twice in a row.
  const next = async (change: () => void) => {
    const { length } = told;
    change();
    await eventually(() => expect(told.length).toBeGreaterThan(length));
    return told.at(-1);
  };
  const files = new NodeFsProvider(folder);
  const project = {
    files: Promise.resolve(files),
    follow: (_path: string, read: () => Promise<void>) => {
      readAgain.push(read);
      return () => undefined;
    },
  };
  const history = {
    status,
    async ask(request: { type: 'files' } | { type: 'history'; path: string }) {
      if (request.type === 'files') return [{ text }];
      asked.push(request.path);
      return names.map((name) => ({ path: name }));
    },
  };
  let leave = (): void => undefined;
  const begin = () => {
    leave = followFormerPath('parts/tray.scad', project as never, history as never, (former) =>
      told.push(former),
    );
  };
  expect(await next(begin)).toBe(undefined); // it isn't saved yet
  names = ['parts/tray.scad', 'old/clip.scad'];
  expect(await next(() => (status.value = head('2')))).toBe(undefined); // it is a copy
  renameSync(join(folder, 'old/clip.scad'), join(folder, 'gone'));
  expect(await next(() => (status.value = head('3')))).toBe('old/clip.scad');
  // The first look got no names and so had to ask again at the second; the third used those that
  // the second had got.
  expect(asked).toHaveLength(2); // the names that a file had stay as they are
  leave();
  text = beginningOf('clip.scad');
  expect(await next(begin)).toBe(undefined); // a new model resembles a deleted one
  leave();
  text = 'tray();';
  // A follower keeps the names it has found, so only one that begins anew asks the history with
  // the changed text.
  expect(await next(begin)).toBe('old/clip.scad');
  write(parameterEntryPath('parts/tray.scad'), record({}));
  expect(await next(() => void readAgain[0]!())).toBe(undefined);
  leave();
});
