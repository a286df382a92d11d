import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';
import type { Project } from '../project/project.ts';
import { KeptPicture } from './kept-picture.ts';
import type { ShownPicture } from './look.ts';

test('the last picture stands there until the model is built, unless a file has changed', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const size = (height: number) =>
    writeFileSync(join(folder, 'size.js'), `module.exports = [10, 10, ${height}];`);
  size(10);
  writeFileSync(
    join(folder, 'box.jscad.js'),
    `const { cuboid } = require('@jscad/modeling').primitives;
    exports.main = () => {
      while (new Date(0).getHours() === 12); // where it is noon, the model never ends
      return Object.assign(cuboid({ size: require('./size.js') }), { name: 'Box' });
    };`,
  );
  // The time zone decides whether the model can be built: the moment 0 is midnight in UTC, but
  // noon in "Etc/GMT-12", which is twelve hours ahead. There the loop keeps the build going, so a
  // box in the window can only be the kept one.
  const start = async (TZ: string) => {
    rmSync(join(home, 'data', 'compute'), { recursive: true, force: true }); // or the model isn't run again
    const app = await startApp(home, { folder, env: { TZ } });
    onTestFinished(app.quit);
    return app;
  };
  const hasBox = `${partsShown}?.endsWith('Box')`;
  const isBuilding = `document.querySelector('.status')?.textContent.startsWith('Building for')`;
  const keptModel = `new Promise((resolve) => {
    indexedDB.open('qiv.picture').onsuccess = ({ target: { result: database } }) => {
      const store = database.transaction('qiv.picture').objectStore('qiv.picture');
      store.get('last').onsuccess = ({ target }) => (database.close(), resolve(target.result?.sources.entry));
    };
  })`;

  const first = await start('UTC');
  await first.openModel('box.jscad.js');
  await first.until(hasBox);
  // That of the first example may have been kept before.
  await first.until(`${keptModel}.then((path) => path === 'box.jscad.js')`);
  await eventually(() => expect(existsSync(join(home, 'data', 'splash.json'))).toBe(true));
  await first.quit();

  const second = await start('Etc/GMT-12');
  await second.until(hasBox);
  await second.until(`document.querySelector('#splash') === null`); // the window began with it
  await second.until(isBuilding);
  expect(await second.inPage(hasBox)).toBe(true);
  writeFileSync(join(folder, 'size.js'), 'no size');
  await second.until(`document.querySelector('.status')?.textContent.includes('last good shape')`);
  expect(await second.inPage(hasBox)).toBe(true);
  await second.quit();

  // The kept picture was made with a height of 10, so it no longer fits the files, and nothing
  // stands there during the endless build.
  size(20);
  const third = await start('Etc/GMT-12');
  await third.until(isBuilding);
  expect(await third.inPage(partsShown)).toBe('No model');
});

test('who comes back to a model sees its latest picture, and not what the last start has left', async () => {
  const sources = { entry: 'lid.ts', files: {} } as never;
  const pictureOf = (content: string) => ({ picture: {}, content }) as ShownPicture;
  const left = { format: 1, root: '/lids', sources, shown: pictureOf('3 in long') };
  // Success is told in a microtask, when the caller already has the request and can listen to it.
  const answer = (result: object) => {
    const request = Object.assign(new EventTarget(), { result });
    queueMicrotask(() => request.dispatchEvent(new Event('success')));
    return request;
  };
  const objectStore = () => ({ get: () => answer(left) });
  vi.stubGlobal('indexedDB', { open: () => answer({ transaction: () => ({ objectStore }) }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const files = Promise.resolve({ hashFiles: async () => ({}) });
  const kept = new KeptPicture({ root: '/lids', files } as unknown as Project);
  expect(await kept.of('lid.ts')).toMatchObject({ content: '3 in long' });
  kept.keepSoon(pictureOf('6 in long'), sources);
  kept.close();
  expect(await kept.of('lid.ts')).toMatchObject({ content: '6 in long' });
});
