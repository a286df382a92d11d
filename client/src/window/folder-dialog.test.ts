/*
 * Drives a started app with key events of the debugging protocol, to check two dialogs where
 * something is typed in place of what they suggest: the one for a folder and the one for a file
 * name. A counter in the page tells whether Return also clicked a button on its way. The steps
 * build on each other: the folder opened first decides where the dialog begins later, and its
 * plate is what gets exported.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import {
  createHomeFolder,
  debugPage,
  partsShown,
  startApp,
} from '../../../src/main/fixtures/driven-app.ts';

const CONTROL = 2; // among the modifiers of the debugging protocol

test('a path that is typed in place of the one in the dialog opens that folder, and Return presses nothing else', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const models = join(home, 'models');
  mkdirSync(models);
  writeFileSync(join(models, 'plate.scad'), 'cube([30, 20, 2]);');
  const app = await startApp(home);
  onTestFinished(app.quit);
  const debug = await debugPage(join(home, 'data', 'browser', 'DevToolsActivePort'));
  const press = async (key: string, event: object) => {
    for (const type of ['keyDown', 'keyUp']) {
      await debug('Input.dispatchKeyEvent', { type, key, code: key, ...event });
    }
  };
  // The `text` makes the browser send a keypress too, without which Return wouldn't click the
  // button that has the focus.
  const enter = () => press('Enter', { windowsVirtualKeyCode: 13, text: '\r' });
  const control = (letter: string) =>
    press(letter, {
      code: `Key${letter.toUpperCase()}`,
      windowsVirtualKeyCode: letter.toUpperCase().charCodeAt(0),
      modifiers: CONTROL,
    });
  const selectAll = () => control('a');
  // Dialogs stand in shadow roots right below the root element, where `document.querySelector`
  // doesn't look. Without a dialog this is undefined, hence the `?.` of those who wait for it.
  const field = (label: string) => `[...document.documentElement.children]
    .map((host) => host.shadowRoot?.querySelector('[aria-label="${label}"]')).find(Boolean)`;
  const clicks = () => app.inPage('clicks');

  await app.until(partsShown);
  // It listens while the event is on its way down, so that a handler further in can't hide a click
  // from the count.
  await app.inPage(`{
    globalThis.clicks = 0;
    addEventListener('click', () => (clicks += 1), true);
    document.querySelector('#open-folder').focus();
  }`);
  await enter();
  await app.until(`${field('Folder')}?.value`);
  expect(await clicks()).toBe(1);
  await selectAll();
  await debug('Input.insertText', { text: '~/models' });
  await enter();
  await app.until(`document.querySelector('#files [title="plate.scad"]')`);
  expect(await clicks()).toBe(1);

  await control('o');
  await app.until(`${field('Folder')}?.value`);
  await control('o'); // the dialog stays the only one
  // It begins beside the open project. Whoever goes on in the list by keyboard has the focus there
  // again.
  const focused = `${field('Folder')}.getRootNode().activeElement`;
  // Both steps are in what is waited for, as the list may come after the field: it is tried again
  // until the focus is on the entry.
  await app.until(`{
    ${field('Folder')}.closest('dialog').querySelector('li button')?.focus();
    ${focused}?.textContent === '..';
  }`);
  await enter();
  // The project is `models` in the home folder, so the dialog began in the home folder, and “..”
  // leads to the folder above that.
  await app.until(
    `${field('Folder')}.value === '${dirname(home)}' && ${focused}?.textContent === '..'`,
  );
  await app.inPage(`${field('Folder')}.closest('dialog').close()`);
  await app.click('#files [title="plate.scad"]');
  await app.press('.viewer', 'Export …');
  await app.press('[role=menu]', 'STL');
  await app.until(`${field('File name')}?.value`);
  // The clicks that led through the menu have counted too.
  await app.inPage('clicks = 0');
  await selectAll();
  await debug('Input.insertText', { text: 'part.stl' });
  await enter();
  await app.until(`document.querySelector('.status').textContent.startsWith('Saved part.stl at ')`);
  expect(await clicks()).toBe(0);
  expect(existsSync(join(models, 'part.stl')) || existsSync(join(home, 'part.stl'))).toBe(true);
});
