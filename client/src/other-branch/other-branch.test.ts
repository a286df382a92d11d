/*
 * Drives the whole app with a played language model, to see that a person can watch another branch
 * while an agent edits it. The played model reads `box.scad`, changes it and then waits for
 * `mayEnd`, which keeps its turn open while the test looks at the branch, exports from it and
 * saves a change to the person's own file. After that the turn ends, the edit has to arrive in the
 * branch, and the test goes back, opens the branch from the list and switches to it.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { resultOf, startModelServer, wishOf, type Rule } from '@zorlen/model-server';
import { createRepository } from '@zorlen/revisions/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

test(
  'a person sees the model of an agent’s branch while the agent works there, and goes on with their own',
  { timeout: 900_000 },
  async () => {
    const mayEnd = Promise.withResolvers<void>();
    const makesHigher: Rule = async (request) => {
      if (wishOf(request) !== 'Higher') return undefined;
      const targetFile = 'box.scad';
      // The rule is asked again for each request of the turn, and the results that a request
      // already carries tell the next step: without a read it reads, with a read but no edit it
      // edits, and with both it ends in words.
      if (!resultOf(request, 'read_file')) {
        return { calls: [{ name: 'read_file', input: { targetFile } }] };
      }
      if (!resultOf(request, 'edit_file')) {
        const input = { targetFile, oldString: '30]', newString: '50]' };
        return { calls: [{ name: 'edit_file', input }] };
      }
      await mayEnd.promise;
      return { text: 'It is higher.' };
    };
    const server = await startModelServer([makesHigher]);
    onTestFinished(server.close);
    const home = createHomeFolder();
    onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
    mkdirSync(join(home, 'data'));
    const models = [{ modelId: 'played', providerKind: 'anthropic', contextWindow: 200_000 }];
    writeFileSync(join(home, 'data/models.json'), JSON.stringify(models));
    const { folder, git } = createRepository();
    const box = join(folder, 'box.scad');
    writeFileSync(box, 'cube([10, 20, 30]);');
    git('add', '.');
    git('commit', '--quiet', '--message=By hand');
    // The branch starts at the same commit as the person's files, so both have a height of 30
    // until the agent's edit makes it 50 there.
    git('branch', 'higher');

    const env = { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'any' };
    const app = await startApp(home, { folder, env });
    onTestFinished(app.quit);
    await app.click('#open-folder');
    // It is opened by itself, and would come before the chat.
    await app.until(`document.querySelector('.cm-content[aria-label="box.scad"]') !== null`);
    await app.press('.menu', 'Chat');
    await app.until(`document.querySelector('#chat select')?.value === 'played'`);
    // The branch may be listed late, so each try looks for its option first. Setting `value` by
    // script fires no event, hence the `change` sent by hand. The last expression is what the wait
    // looks at.
    await app.until(`{
      const choice = document.querySelector('#chat [aria-label=Branch]');
      const isThere = [...(choice?.options ?? [])].some(({ text }) => text === 'higher');
      if (isThere) choice.value = 'higher';
      if (isThere) choice.dispatchEvent(new Event('change', { bubbles: true }));
      isThere;
    }`);
    await app.until(`document.querySelector('#chat .branch-files') !== null`);
    await app.inPage(`document.querySelector('#chat textarea').focus()`);
    // Unlike setting the text by script, this fires the input event that typing would.
    await app.inPage(`document.execCommand('insertText', false, 'Higher')`);
    await app.click('#chat [type=submit]:enabled');

    await app.press('#chat .branch-files', 'Show its files');
    // A busy machine may need longer to open the branch than a turn waits for it.
    const resume = `[...document.querySelectorAll('#chat .end button:enabled')]
      .find(({ textContent }) => textContent === 'Resume')?.click()`;
    const shows = (size: string) =>
      app.until(`{
        ${resume};
        document.querySelector('#other-branch .model')?.textContent.includes('${size}');
      }`);
    await shows('10 × 20 × 50');
    // The panel shows the height of 50 from the agent's folder, while the file in the person's
    // folder still has 30.
    expect(readFileSync(box, 'utf8')).toBe('cube([10, 20, 30]);');

    // Exports are called after the group of values that the agent has chosen last.
    const [, worktree] = /^worktree (.*\/higher-.*)$/m.exec(
      git('worktree', 'list', '--porcelain'),
    )!;
    const record = join(worktree!, '.qiv/parameters/box.scad.json');
    mkdirSync(dirname(record), { recursive: true });
    // The record is written straight into the agent's worktree. Its active group “Tall” gives the
    // export the name `box-tall.stl`.
    writeFileSync(record, '{"activeGroup": "Tall", "groups": {"Tall": {"values": {}}}}');
    const saveAsStl = async () => {
      const status = `document.querySelector('#other-branch .status').textContent`;
      await app.press('#other-branch .formats', 'STL');
      await app.until(`${status}.startsWith('Saved')`);
      return app.inPage(status);
    };
    // The app may not have read the new record at the first try, so each poll exports again until
    // the name has the group.
    await expect.poll(saveAsStl, { interval: 500 }).toContain('Saved box-tall.stl');

    // The agent's turn is still open here: the person's own save has to reach `main` without
    // waiting for it.
    writeFileSync(box, 'cube([10, 20, 31]);');
    await expect.poll(() => git('show', 'main:box.scad'), { interval: 500 }).toContain('31');

    mayEnd.resolve();
    await expect.poll(() => git('show', 'higher:box.scad'), { interval: 500 }).toContain('50');
    // Compared with `false`, since a missing header gives undefined and would otherwise pass for
    // one without the agent.
    await app.until(
      `document.querySelector('#other-branch header')?.textContent.includes('agent') === false`,
    );
    // No agent is there any more, and the saved state of the branch has to show the same size.
    await shows('10 × 20 × 50');
    await app.press('#other-branch', 'Back to my files');
    await app.until(`document.querySelector('#other-branch') === null`);

    await app.press('[role=menu]', 'Branches');
    await app.press('#branches', 'higher');
    await app.press('.offers', 'Look at its files');
    await app.until(`document.querySelector('#other-branch') !== null`);
    await app.press('.offers', 'Switch to higher'); // then they are the person's own
    await app.until(`document.querySelector('#other-branch') === null`);
  },
);
