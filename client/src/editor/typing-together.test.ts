/*
 * Lets a person's typing and another program's saves meet in one file of the running application.
 * A timer in the page does the typing, and the test steers it through variables on `globalThis`.
 * Changes to other lines have to be merged silently, and changes to the typed line have to raise a
 * question. After a reload, both the text and the question have to be back, and undo must spare
 * what the other program wrote.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

/**
 * CodeMirror draws only the lines near the visible part, so this is the whole text only for a file
 * as short as this one.
 */
const shownText = `Array.from(document.querySelectorAll('.code .cm-line'), (line) => line.textContent).join('\\n')`;
const question = `document.querySelector('.editor [role=alert]')?.textContent`;

/** Types digits after a word, and goes on until it is told to stop. */
const beginToType = (word: string) => `{
  const content = document.querySelector('.code .cm-content');
  const line = Array.from(content.children).find((one) => one.textContent.startsWith('${word}'));
  content.focus();
  getSelection().selectAllChildren(line);
  getSelection().collapseToEnd();
  globalThis.typed = '';
  globalThis.mayStop = false;
  const type = () => {
    const isLast = mayStop && typed.length >= 199;
    if (!isLast) setTimeout(type, 40); // before the key, or a busy machine might make a pause in which it is saved
    const key = String(typed.length % 10);
    document.execCommand('insertText', false, key);
    typed += key;
    globalThis.hasStopped = isLast;
  };
  type();
}`;

test('whoever types on while another program saves the file loses nothing, also when the page crashes', async () => {
  const home = createHomeFolder();
  // These hooks run in reverse order, so the application quits before its folder is removed.
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  const notes = join(folder, 'notes.md');
  mkdirSync(folder);
  writeFileSync(notes, 'First\n\nMine \n\nLast\n');
  const saveElsewhere = (change: (text: string) => string) => {
    // Renaming replaces the file in one step, so a reader finds either the old text or the new
    // one, never half of it.
    writeFileSync(`${notes}.new`, change(readFileSync(notes, 'utf8')));
    renameSync(`${notes}.new`, notes);
  };
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.click('#files [title="notes.md"]');
  await app.until(`${shownText}.startsWith('First')`);

  await app.inPage(beginToType('Mine'));
  for (let save = 1; save <= 8; save += 1) {
    const place = save % 2 ? 'First\n' : 'Last\n';
    saveElsewhere((text) => text.replace(place, `${place}theirs ${save}\n`));
    await app.until(`${shownText}.includes('theirs ${save}')`);
  }
  expect(await app.inPage(question)).toBeUndefined();
  const others = readFileSync(notes, 'utf8');
  for (const word of ['Yours', 'Ours']) {
    // The pattern wants the line's end right after the space, so it matches only as long as no
    // typed digit has reached the disk.
    saveElsewhere((text) => text.replace(/^(Mine|Yours) $/m, `${word} `));
    await app.until(`${question} === 'Another program has changed line 7, too.'`);
  }
  // The timer stops only when at least 199 digits are there, and adds one more then. So there are
  // 200 or more, enough for the twenty rounds of ten that are expected below.
  await app.inPage('globalThis.mayStop = true');
  await app.until('globalThis.hasStopped');
  const typed = (await app.inPage('typed')) as string;
  const mine = others.replace('Mine ', `Mine ${typed}`);
  expect(typed).toMatch(/^(0123456789){20}/);
  expect(await app.inPage(shownText)).toBe(mine);
  expect(readFileSync(notes, 'utf8')).toBe(others.replace('Mine', 'Ours'));

  // Reloading earlier could lose the last digits, since the copy is written asynchronously.
  await app.until(isKept(typed));
  // The mark vanishes with the old page, so the next condition can't be met by the question that
  // was there before the reload.
  await app.inPage('globalThis.isOldPage = true; location.reload()'); // which asks nobody to save first
  await app.until(`!globalThis.isOldPage && ${question}?.endsWith('line 7, too.')`);
  await app.until(`${shownText} === ${JSON.stringify(mine)}`);
  await app.press('.editor', 'Compare');
  await app.press('.editor', 'Save my text');
  await eventually(() => expect(readFileSync(notes, 'utf8')).toBe(mine));

  // What the other program has saved is no step of the person's.
  await app.until(`!${question} && !document.querySelector('.code').hidden`);
  await app.inPage(`document.execCommand('insertText', false, 'Typed')`);
  await eventually(() => expect(readFileSync(notes, 'utf8')).toContain('Typed'));
  saveElsewhere((text) => text.replace('Last', 'At last'));
  await app.until(`${shownText}.includes('At last')`);
  // `Typed` has to go although `At last` came after it, and `At last` has to stay.
  await app.inPage(`document.querySelector('.code .cm-content').dispatchEvent(
    new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, bubbles: true }))`);
  await eventually(() => expect(readFileSync(notes, 'utf8')).toBe(mine.replace('Last', 'At last')));
});

/**
 * The line break after the digits makes a copy with only some of them fail the check.
 */
const isKept = (text: string) => `new Promise((resolve) => {
  indexedDB.open('qiv.unsaved').onsuccess = ({ target: { result: database } }) => {
    database.transaction('copies').objectStore('copies').getAll().onsuccess = ({ target }) => {
      database.close();
      resolve(target.result.some((copy) => copy.text.includes('${text}\\n')));
    };
  };
})`;
