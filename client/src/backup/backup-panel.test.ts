/*
 * Drives the whole application through its backup panel in three scenarios: a project is connected
 * to a host with a password and disconnected again, a folder that already names a backup is asked
 * about, and an empty folder takes over a project from the cloud. The steps act on the page by
 * selectors and visible texts, and the results are also checked apart from the page, with Git
 * commands, a search of the disk or the test server's records. Steps build on each other, so waits
 * for texts in the page stand between them.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { createRepository, openRemoteServer } from '@zorlen/revisions/testing';
import { expect, onTestFinished, test } from 'vitest';
import { gitIn } from '../../../packages/revisions/src/fixtures/git-folder.ts';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';
import { keepSession } from '../../../src/main/fixtures/keep-session.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

/**
 * The first two tests get their window and folder from here. The third needs an empty folder and
 * starts the application itself.
 */
const openProject = shareProject({
  prepare: (folder) => writeFileSync(join(folder, 'notes.md'), 'first'), // a model would only keep the computer busy
  env: { QIV_SECRETS: 'file' },
});

test(
  'a person keeps a project at a host that wants a password, sees how it stands, and stops that again',
  { timeout: 900_000 },
  async () => {
    const { app, folder } = await openProject();
    const git = gitIn(folder);
    // Each step has its own patience, and on a busy machine the services need a while to start.
    await expect.poll(() => existsSync(join(folder, '.git')), { interval: 500 }).toBe(true);
    await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
    await app.press('[role=menu]', 'Backup');
    // The folder that is chosen for every question is the project's own, and that keeps no backup of itself.
    await app.press('#backup', 'A folder');
    await app.until(`document.querySelector('#backup .problem')?.textContent.includes('itself')`);

    // Name and password are joined by a colon, as HTTP's Basic scheme joins them, so the search of
    // the disk below can look for the same string in base64.
    const server = await openRemoteServer({ password: 'ada:tulip-37' });
    // A value that a script sets fires no event, so the input event is sent by hand for the form
    // to notice. The block's last expression is its result: false while the field is missing,
    // which keeps the wait going.
    const enter = (field: string, text: string) =>
      app.until(`{
        const field = document.querySelector(${JSON.stringify(field)});
        if (field) field.value = ${JSON.stringify(text)};
        field?.dispatchEvent(new Event('input', { bubbles: true }));
        field !== null;
      }`);
    await app.press('#backup', 'A Git host');
    await enter('dialog input', server.urlOf('plate.git'));
    await app.press('dialog', 'Connect');
    await enter('#backup .sign-in input', 'ada');
    // Two digits are swapped against the server's password, so the host refuses and the form has
    // to say so.
    await enter('#backup .sign-in [type=password]', 'tulip-73');
    await app.press('#backup .sign-in', 'Sign in');
    await app.until(
      `document.querySelector('.sign-in .problem')?.textContent.includes('password')`,
    );
    // Only the password is entered again: the second try counts on the name that is still there.
    await enter('#backup .sign-in [type=password]', 'tulip-37');
    await app.press('#backup .sign-in', 'Sign in');
    await app.until(`document.querySelector('#backup-state')?.textContent === 'Backed up'`);
    writeFileSync(join(folder, 'notes.md'), 'second');
    // This ref is the project's own record of the remote's branch, which Git moves after a
    // successful push. “second” there means that the change went out without a click.
    const savedThere = () => git('show', 'refs/remotes/backup/main:notes.md');
    // Asked more often, Git would take the processor that the application needs.
    await expect.poll(savedThere, { interval: 500 }).toBe('second');

    // Nothing has the password but the vault, as far as the disk goes.
    const told = Buffer.from('ada:tulip-37').toString('base64');
    // Starts one level above the project, so that the application's own files are searched too.
    // Binary files count as text, and only the names of matching files are printed.
    const search = spawnSync('grep', ['-rlaF', '-e', 'tulip-37', '-e', told, dirname(folder)]);
    // The anchors allow exactly one line: a second file with the password would add another, and a
    // vault without it would leave none.
    expect(search.stdout.toString()).toMatch(/^\S*\/git-hosts\/secrets\.json\n$/);

    await app.press('#backup', 'Disconnect');
    await app.press('dialog', 'Stop');
    await app.until(`document.querySelector('#backup .folder') !== null`);
    // The remote has to be gone from Git's own settings, not just from the panel.
    expect(git('remote')).toBe('');
  },
);

test(
  'a folder with a backup from elsewhere asks about it, and goes on with it once the person agrees',
  { timeout: 900_000 },
  async () => {
    const { app, folder } = await openProject();
    const git = gitIn(folder);
    await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
    await app.press('[role=menu]', 'Close this project');
    await app.until(`document.querySelector('#files [title="${folder}"]') !== null`);
    // The question in the bar takes its “plate.git” from the end of this path.
    const backup = join(dirname(folder), 'disk', 'plate.git');
    git('clone', '--quiet', '--bare', folder, backup);
    const before = git('rev-parse', 'main');
    // Written after the clone, so there is something that could go out. Without it, an unchanged
    // backup would prove nothing below.
    writeFileSync(join(folder, 'notes.md'), 'third');
    git('remote', 'add', 'backup', `file://${backup}`);
    // Even with this setting the question has to come: what a folder says of itself isn't the
    // person's agreement.
    git('config', 'remote.backup.qivConnected', 'true');
    await app.click(`#files [title="${folder}"]`);
    const barSays = (text: string) =>
      app.until(`document.querySelector('#backup-state')?.textContent === ${JSON.stringify(text)}`);
    await barSays('Back up to plate.git?');
    expect(git('--git-dir', backup, 'rev-parse', 'main')).toBe(before);
    await app.click('#backup-state');
    await app.until(
      `document.querySelector('#backup code')?.textContent === ${JSON.stringify(backup)}`,
    );
    await app.press('#backup', 'Connect');
    await barSays('Backed up');
    expect(git('--git-dir', backup, 'rev-parse', 'main')).toBe(git('rev-parse', 'main'));
  },
);

test(
  'a person goes on in an empty folder with a project that another device keeps in the cloud',
  { timeout: 900_000 },
  async () => {
    const home = createHomeFolder();
    // Vitest runs these in reverse order, so the application registered below quits before its
    // home is removed.
    onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
    const server = await openRemoteServer({ token: 't' });
    // The cloud learns the id and the name here, and the contents come with the push below. The id
    // “pump” returns in the identity file and the repository's name, while the page shows “Pump”.
    await fetch(`${server.origin}/v1/projects`, {
      method: 'POST',
      headers: { authorization: 'Bearer t' },
      body: JSON.stringify({ id: 'pump', name: 'Pump' }),
    });
    const { folder: kept, git } = createRepository();
    writeFileSync(join(kept, 'qiv.identity.json'), '{"projectId": "pump"}');
    writeFileSync(join(kept, 'notes.md'), 'first');
    writeFileSync(join(kept, 'plate.scad'), 'cube(1);');
    git('add', '.');
    git('commit', '--quiet', '--message=By the other device');
    git('push', '--quiet', server.folderOf('pump.git'), 'main');

    const folder = join(home, 'empty');
    mkdirSync(folder);
    await keepSession(home, server.origin, 't');
    const app = await startApp(home, { folder, env: { QIV_API_ORIGIN: server.origin } });
    onTestFinished(app.quit);
    await app.click('#open-folder');
    await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
    // The click happens in the round that finds the entry, and that round also ends the wait, so
    // it is clicked once.
    await app.until(`{
      const entries = [...document.querySelectorAll('[role=menu] button')];
      const entry = entries.find(({ textContent }) => textContent === 'Backup');
      entry?.click();
      entry !== undefined;
    }`);
    await app.until(`document.querySelector('#backup .from-cloud button')?.textContent === 'Pump'`);
    await app.click('#backup .from-cloud button');
    await app.until(`document.querySelector('#files')?.textContent.includes('notes.md')`);
    await app.until(`document.querySelector('#backup-state')?.textContent === 'Backed up'`);
    writeFileSync(join(folder, 'notes.md'), 'second');
    // Asks the server's repository itself, not the folder's record of it.
    const savedThere = () => server.gitOf('pump.git')('show', 'main:notes.md');
    await expect.poll(savedThere, { interval: 500 }).toBe('second');

    // Publishing stays disabled until a model is chosen.
    await app.press('#files', 'plate.scad');
    await app.click('#backup-state');
    await app.press('#backup', 'Publish');
    // A revision without a version asks for a name and a description, in this order, so the index
    // picks the text for each field.
    await app.until(`{
      const fields = [...document.querySelectorAll('dialog input[type=text], dialog textarea')];
      for (const [index, field] of fields.entries()) {
        field.value = ['First', 'For the pump'][index];
        field.dispatchEvent(new Event('input', { bubbles: true }));
      }
      fields.length === 2;
    }`);
    expect(server.publications).toEqual([]); // nothing goes out before the person agrees
    await app.press('dialog', 'Publish');
    // The test never touches the choice of who may see it, so “private” is the form's default.
    const wish = { entryPath: 'plate.scad', description: 'For the pump', visibility: 'private' };
    await expect.poll(() => server.publications).toEqual([expect.objectContaining(wish)]);
  },
);
