import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { createRepository } from '@zorlen/revisions/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

test(
  'a file that one branch has deleted can be read, and stays where a person keeps it',
  { timeout: 900_000 },
  async () => {
    const { folder, git } = createRepository();
    const path = join(folder, 'notes.md');
    const save = (text: string) => {
      writeFileSync(path, text);
      git('add', '.');
      git('commit', '--quiet', '--message=By hand');
    };
    save('one\n');
    git('switch', '--quiet', '--create', 'Wider-foot');
    git('rm', '--quiet', 'notes.md');
    git('commit', '--quiet', '--message=Without notes');
    git('switch', '--quiet', 'main');
    save('one\ntwo\n');

    const app = await openDecisions(folder);
    const [hasText, buttons] = [
      `document.querySelector('#decisions .merge')?.textContent.includes('two')`,
      `[...document.querySelectorAll('#decisions .choices button')].map((one) => one.textContent)`,
    ];
    await app.until(hasText);
    expect(await app.inPage(buttons)).toEqual([
      'Delete it, as in Wider-foot',
      'Keep it, as in main',
    ]);
    await app.press('#decisions', 'Keep it, as in main');
    await app.press('#decisions', 'Save these decisions');
    await expect.poll(() => git('branch', '--merged', 'main')).toContain('Wider-foot');
    expect(readFileSync(path, 'utf8')).toBe('one\ntwo\n');
  },
);

test(
  'saved values are decided in words, and what somebody writes of a text is still there after a look at them',
  { timeout: 900_000 },
  async () => {
    const { folder, git } = createRepository();
    writeFileSync(
      join(folder, 'bracket.scad'),
      'height = 20; // [10:100]\ncube([9, 9, height]);\n',
    );
    mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
    const save = (text: string, height: number) => {
      for (const name of ['a.md', 'b.md']) writeFileSync(join(folder, name), text);
      const record = { activeGroup: 'default', groups: { default: { values: { height } } } };
      writeFileSync(join(folder, '.qiv/parameters/bracket.scad.json'), JSON.stringify(record));
      git('add', '.');
      git('commit', '--quiet', '--message=By hand');
    };
    save('one', 50);
    git('switch', '--quiet', '--create', 'Wider-foot');
    save('wide', 90);
    git('switch', '--quiet', 'main');
    save('narrow', 75);

    const app = await openDecisions(folder);
    const text = `document.querySelectorAll('#decisions .merge .cm-content')[1]?.textContent`;
    await app.press('#decisions .paths', 'a.md');
    await app.until(`${text} === 'narrow'`);
    await app.inPage(`(() => {
      document.querySelectorAll('#decisions .merge .cm-content')[1].focus();
      document.execCommand('insertText', false, 'less ');
    })()`);
    await app.until(`${text} === 'less narrow'`);
    await app.press('#decisions .paths', 'bracket.scad: height 90 or 75');
    await app.until(`document.querySelectorAll('#decisions .shape canvas').length === 2`);
    expect(await app.inPage(`document.querySelector('#decisions .merge') === null`)).toBe(true);
    expect(await app.inPage(`document.querySelector('#branch-name').textContent`)).toBe('main');
    await app.press('#decisions .paths', 'a.md');
    await app.until(`${text} === 'less narrow'`);
  },
);

/** Merges the branch "Wider-foot" in the window, up to what a person has to decide. */
async function openDecisions(folder: string) {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  await app.press('[role=menu]', 'Branches');
  await app.press('#branches', 'Wider-foot');
  await app.press('.offers', 'Merge into main');
  await app.press('#branches .waiting', 'Decide');
  return app;
}
