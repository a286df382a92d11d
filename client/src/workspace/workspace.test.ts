import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

const tabs = `Array.from(document.querySelectorAll('[role=tab]'), (tab) => tab.ariaLabel).sort().join()`;

test('a model is written in the window, and the tabs are where the person or the agent has put them', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const model = join(folder, 'box.jscad.js');
  writeFileSync(
    model,
    `const { cuboid } = require('@jscad/modeling').primitives;
exports.main = () => Object.assign(cuboid(), { name: 'Box' });\r\n`,
  );
  writeFileSync(join(folder, 'notes.md'), '# Notes');
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.until(partsShown);
  await app.click('#open-folder');
  await app.until(
    `${partsShown}?.endsWith('Box') && document.querySelector('.code .cm-content') !== null`,
  );
  const ids = (await app.inPage(
    `Array.from(document.querySelectorAll('[id]'), ({ id }) => id)`,
  )) as string[];
  expect(ids.filter((id, index) => ids.indexOf(id) < index)).toEqual([]); // or a button opens another one's menu

  // As a person types: the browser tells the editor of it.
  await app.inPage(`{
    const line = document.querySelectorAll('.code .cm-line')[1];
    const name = line.textContent.indexOf('Box');
    document.querySelector('.code .cm-content').focus();
    const walker = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
    for (let before = 0; walker.nextNode(); before += walker.currentNode.length) {
      if (before + walker.currentNode.length <= name) continue;
      getSelection().collapse(walker.currentNode, name - before);
      break;
    }
    document.execCommand('insertText', false, 'Big ');
  }`);
  await app.until(`${partsShown}.endsWith('Big Box')`);
  expect(readFileSync(model, 'utf8')).toMatch(/name: 'Big Box' }\);\r\n$/);

  const layout = join(folder, '.qiv/layout.json');
  const arrange = (root: object) => writeFileSync(layout, JSON.stringify({ version: 1, root }));
  mkdirSync(join(folder, '.qiv'), { recursive: true });
  arrange({
    direction: 'row',
    children: [{ tabs: [{ kind: 'file', path: 'notes.md' }] }, { tabs: [{ kind: 'model' }] }],
  });
  const arranged = 'View of box.jscad.js,notes.md';
  await app.until(`${tabs} === '${arranged}'`);

  await app.inPage(`globalThis.isOldPage = true; location.reload()`);
  // Sooner than it is known how the tabs were arranged.
  await app.until(`{
    const entries = Array.from(document.querySelectorAll('[role=menuitem]'));
    const history = entries.find(({ textContent }) => textContent === 'History');
    if (!globalThis.isOldPage) history?.click();
    !globalThis.isOldPage && history !== undefined;
  }`);
  await app.until(`${tabs} === 'History,${arranged}'`);
});
