import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('the keyboard leads to a file by the first letters of its name, and builds leave the focus where it is', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  const save = (file: string, name: string) =>
    writeFileSync(
      join(folder, file),
      `const { cuboid } = require('@jscad/modeling').primitives;
      exports.defaultParams = { size: 1 };
      exports.main = ({ size }) => Object.assign(cuboid({ size: [size, 1, 1] }), { name: '${name}' });`,
    );
  mkdirSync(folder);
  for (const name of ['arm', 'base', 'bolt', 'wheel']) save(`${name}.jscad.js`, name);
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('arm.jscad.js');
  await app.until(`${partsShown}?.endsWith('arm') && document.querySelector('#parameters input')`);

  const focused = `document.activeElement.textContent`;
  const press = (...keys: string[]) =>
    app.inPage(`for (const key of ${JSON.stringify(keys)})
      document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))`);
  await app.inPage(`document.querySelector('#files [aria-current]').focus()`);
  await press('b', 'o');
  expect(await app.inPage(focused)).toBe('bolt.jscad.js');
  await press('End');
  expect(await app.inPage(focused)).toBe('wheel.jscad.js');
  await press('ArrowDown', 'x'); // neither leads to another row

  await app.inPage(`document.querySelector('#parameters input').focus()`);
  for (const name of ['long arm', 'longer arm']) {
    save('arm.jscad.js', name);
    await app.until(`${partsShown}.endsWith('${name}')`);
  }
  save('axle.jscad.js', 'axle');
  await app.until(`document.querySelector('#files').textContent.includes('axle')`);
  expect(await app.inPage(`document.activeElement.matches('#parameters input')`)).toBe(true);

  const isCommand = (key: KeyboardEventInit) =>
    app.inPage(`!document.activeElement.dispatchEvent(new KeyboardEvent('keydown',
      { bubbles: true, cancelable: true, ...${JSON.stringify(key)} }))`);
  const commands = async () => [
    await isCommand({ key: 'k', ctrlKey: true }),
    await isCommand({ key: 'k', metaKey: true }),
  ];
  expect(await commands()).toEqual([true, false]);
  await app.inPage(`Object.defineProperty(navigator, 'platform',
    { value: 'MacIntel', configurable: true }).platform`);
  expect(await commands()).toEqual([false, true]); // there, Ctrl+K cuts the rest of the line
  await app.inPage(`delete navigator.platform`);
  const russianS = { key: 'ы', keyCode: 83, ctrlKey: true };
  expect(await isCommand(russianS)).toBe(true);
  expect(await isCommand({ ...russianS, altKey: true })).toBe(false); // as for a Polish "ś", which is AltGr and S
  expect(await isCommand({ key: 'F5' })).toBe(true); // or the window would begin anew

  const choose = (words: string) =>
    app.until(`{
      const named = [...document.querySelectorAll('button')]
        .find(({ textContent }) => textContent.trim() === '${words}');
      named?.click();
      named !== undefined;
    }`);
  const arrange = async (...tabs: object[]) => {
    const root = { direction: 'row', children: tabs.map((tab) => ({ tabs: [tab] })) };
    mkdirSync(join(folder, '.qiv'), { recursive: true });
    writeFileSync(join(folder, '.qiv/layout.json'), JSON.stringify({ version: 1, root }));
    await app.until(`document.querySelectorAll('[role=tab]').length === ${tabs.length}`);
  };
  // Panels that others open don't take the focus, as they do for whoever opens them.
  const panel = (id: string) => ({ kind: 'panel', id });
  await arrange({ kind: 'model' }, panel('parameters'), panel('terminal'));
  await app.until(`document.querySelector('.xterm-helper-textarea')`);
  expect(await app.inPage(`document.activeElement.matches('#parameters input')`)).toBe(true);

  await arrange(panel('files'), { kind: 'model' });
  // Of a text that gives way to another one, screen readers tell the new name.
  for (const name of ['bolt.jscad.js', 'arm.jscad.js']) {
    await app.click(`#files [title="${name}"]`);
    await app.until(`document.querySelector('.dv-live-region').textContent === '${name} opened'`);
  }
  // F6 leads from group to group as they stand, whichever came last.
  await choose('Parameters');
  await app.until(`document.querySelector('#parameters input')`);
  const tabs: unknown[] = [];
  await app.inPage(`document.querySelector('#files [tabindex="0"]').focus()`);
  for (let at = 0; at < 4; at += 1) {
    await press('F6');
    tabs.push(await app.inPage(focused));
  }
  expect(tabs).toEqual(['arm.jscad.js', 'View of arm.jscad.js', 'Parameters', 'Files']);

  // On Linux, it would write what was marked last into the text.
  const isPasted = (selector: string) =>
    app.inPage(`document.querySelector('${selector}').dispatchEvent(new MouseEvent('mouseup',
      { button: 1, bubbles: true, cancelable: true }))`);
  expect([await isPasted('canvas'), await isPasted('.cm-line')]).toEqual([false, true]);

  await app.click('.export');
  await app.inPage(`document.querySelector('.formats button').focus()`);
  const format = await app.inPage(focused);
  save('arm.jscad.js', 'longest arm');
  await app.until(`${partsShown}.endsWith('longest arm')`);
  expect(await app.inPage(focused)).toBe(format);
  const cursorLine = `document.querySelector('.cm-activeLine')?.textContent.trim()`;
  await app.inPage(`{
    const line = document.querySelectorAll('.code .cm-line')[1];
    document.querySelector('.code .cm-content').focus();
    getSelection().collapse(line, 0);
  }`);
  await app.until(`${cursorLine}?.startsWith('exports.defaultParams')`);
  await arrange({ kind: 'model' }, { kind: 'file', path: 'arm.jscad.js' }); // as the agent may do it meanwhile
  expect(await app.inPage(cursorLine)).toMatch(/^exports.defaultParams/);
  expect(await app.inPage(`document.activeElement.matches('.cm-content')`)).toBe(true);

  for (const words of ['Files', 'New file …', 'Create']) await choose(words);
  await app.until(`document.activeElement.matches('.cm-content') && getSelection().toString()`);
  // A part is there at once, and the first key or what is pasted takes the place of its text.
  await app.until(`${partsShown}.endsWith('Shape 1')`);
  const text = readFileSync(join(folder, 'part.replicad.ts'), 'utf8');
  expect(await app.inPage(`getSelection().toString()`)).toBe(text);

  // The indented line after a long one is seen from its margin, and so is the brace below.
  const scrolled = `document.querySelector('.code .cm-scroller').scrollLeft`;
  await app.inPage(`document.execCommand('insertText', false, '  { ${'long; '.repeat(50)}')`);
  await app.until(`${scrolled} > 100`);
  await press('Enter');
  await app.until(`${scrolled} === 0`);

  // A tab that the keyboard leads to is seen whole, also where its bar shows an edge of it.
  const edge = await app.inPage(`{
    const bar = document.querySelector('.dv-active-group .dv-tabs-container');
    bar.style.maxWidth = bar.firstElementChild.offsetWidth + 'px';
    bar.scrollLeft = 20;
    const { scrollLeft } = bar;
    bar.firstElementChild.focus();
    [scrollLeft, bar.scrollLeft];
  }`);
  expect(edge).toEqual([20, 0]);

  // What closes a tab elsewhere closes the text in front, and then nothing more.
  const texts = () => app.inPage(`document.querySelectorAll('.code .cm-content').length`);
  expect(await texts()).toBeGreaterThan(0);
  for (let at = 0; at < 4; at += 1) {
    expect(await isCommand({ key: 'w', keyCode: 87, ctrlKey: true })).toBe(true);
    await app.inPage('new Promise(requestAnimationFrame)');
  }
  expect(await texts()).toBe(0);
});
