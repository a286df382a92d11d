/*
 * Checks what happens when the hand slips: a file let go over the text, a double click where one
 * click is enough, Ctrl+A on a slider, and a double click on a number. The events go through the
 * debugging protocol, so the browser does with them what it does for a person, such as marking
 * text, unless the page prevents it. Events made by a script in the page would not have that
 * effect. Places are measured in the page first, since the protocol wants coordinates.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { debugPage } from '../../../src/main/fixtures/driven-app.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject();

test('a dropped file leaves the text alone, and what opens by a click opens by two', async () => {
  const { app, folder } = await openProject();
  const text = 'width = 60;\ncube(width);\n';
  writeFileSync(join(folder, 'box.scad'), text);
  mkdirSync(join(folder, 'parts'));
  writeFileSync(join(folder, 'parts/wheel.scad'), 'sphere(9);');
  await app.openModel('box.scad');
  await app.until(
    `document.querySelector('.toolbar') !== null && document.querySelector('.cm-line') !== null`,
  );
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  // Finds a point to press, in the middle of the height but at most 30 pixels from the left: an
  // element 400 wide is met at 30, one 40 wide at 20. So a long line of text is met near its
  // beginning.
  const placeOf = async (selector: string) => {
    const place = await app.inPage(`{
      const { x, y, width, height } = document.querySelector('${selector}').getBoundingClientRect();
      ({ x: x + Math.min(width / 2, 30), y: y + height / 2 });
    }`);
    return place as { x: number; y: number };
  };

  const data = { items: [], files: [join(folder, 'parts/wheel.scad')], dragOperationsMask: 1 };
  const onText = { ...(await placeOf('.cm-line')), data };
  // The order is that of a real drag. The browser lets go of a file only where the page has
  // accepted it while it was dragged over.
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await debug('Input.dispatchDragEvent', { type, ...onText });
  }
  await app.until(`document.body.innerText.includes('Bring “wheel.scad” into the project by')`);
  expect(await app.inPage(`document.querySelector('.cm-content').innerText`)).toContain(
    'width = 60;\ncube(width);',
  );
  // The text in the editor could be right and the file not, so both are looked at.
  expect(readFileSync(join(folder, 'box.scad'), 'utf8')).toBe(text);

  // What is pressed, and what has to be there afterwards. If the second click undid the first, the
  // folder, the tools or the menu would be closed again.
  for (const [button, opened] of [
    ['#files [title="parts"]', '#files [title="parts/wheel.scad"]'],
    ['.toolbar [aria-pressed]', '.tool'],
    ['.export', '.menu:popover-open'],
  ] as const) {
    const mouse = { ...(await placeOf(button)), button: 'left' };
    // A double click comes as two full clicks, the second with a count of 2. Without the count,
    // the browser would take them for two single ones.
    for (const clickCount of [1, 2]) {
      await debug('Input.dispatchMouseEvent', { ...mouse, clickCount, type: 'mousePressed' });
      await debug('Input.dispatchMouseEvent', { ...mouse, clickCount, type: 'mouseReleased' });
    }
    await app.until(`document.querySelector('${opened}') !== null`);
  }
});

test('Ctrl+A on a slider marks nothing, and in a field the number', async () => {
  const { app, folder } = await openProject();
  // The range in the comment gives the parameter a slider beside its field.
  writeFileSync(join(folder, 'bar.scad'), 'width = 60; // [10:100]\ncube(width);\n');
  await app.openModel('bar.scad');
  await app.until(`document.querySelector('#parameters [type="range"]') !== null`);
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  const markAll = async (field: string) => {
    await app.inPage(`document.querySelector('#parameters ${field}').focus()`);
    const key = { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 2 };
    // A key from the protocol doesn't mark anything by itself, so the command comes with it. It
    // isn't carried out if the page prevents the key, as it does on a slider.
    await debug('Input.dispatchKeyEvent', { ...key, type: 'rawKeyDown', commands: ['selectAll'] });
    await debug('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
    // In Chromium, this also tells what is marked inside a field that has the focus.
    return app.inPage('getSelection().toString()');
  };
  expect(await markAll('[type="range"]')).toBe('');
  expect(await markAll('[inputmode="decimal"]')).toBe('60');
});

test('a double click marks a whole number, in the text and beside the model', async () => {
  const { app, folder } = await openProject();
  writeFileSync(
    join(folder, 'tray.scad'),
    'level = -2;\nwall = 9.5;\ncube([9, wall, level + 3]);\n',
  );
  await app.openModel('tray.scad');
  await app.until(`document.querySelectorAll('#parameters [inputmode="decimal"]').length === 2`);
  // Looks for a piece of the line that is exactly the number. That exists only once the editor has
  // coloured the text, hence the wait below.
  const number = `Array.from(document.querySelectorAll('.cm-line span')).find(
    ({ textContent }) => textContent === '9.5',
  )`;
  await app.until(`${number} !== undefined`);
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  const markAt = async (place: string) => {
    const mouse = { ...((await app.inPage(place)) as object), button: 'left' };
    for (const clickCount of [1, 2]) {
      await debug('Input.dispatchMouseEvent', { ...mouse, clickCount, type: 'mousePressed' });
      await debug('Input.dispatchMouseEvent', { ...mouse, clickCount, type: 'mouseReleased' });
    }
    return app.inPage('getSelection().toString()');
  };
  // The first field is that of `level`. The point lies 9 pixels inside its right edge.
  const endOfField = `{
    const { right, y, height } = document.querySelector('#parameters input').getBoundingClientRect();
    ({ x: right - 9, y: y + height / 2 });
  }`;
  const firstDigit = `{
    const { x, y, height } = ${number}.getBoundingClientRect();
    ({ x: x + 3, y: y + height / 2 });
  }`;
  // By itself, the browser would leave out the minus. The page marks the whole value of a decimal
  // field if there is no space in it.
  expect(await markAt(endOfField)).toBe('-2');
  // Pressed on the 9, the mark has to reach past the point to the 5.
  expect(await markAt(firstDigit)).toBe('9.5');
});
