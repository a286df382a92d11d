/*
 * Drives the application through its page and compares what it shows with what Git has recorded in
 * the project's folder. The usual path is to write a file from outside, poll Git until a commit
 * holds it, open the history through `#saved-state` and wait for the page to show the outcome. The
 * waits between two writes matter: without them both could land in one revision, and the expected
 * rows, titles and undo labels would differ. Rows stand newest first, so `#history .revision`
 * finds the latest save and `li:nth-child(2)` the one before. A test that closes the project opens
 * it again at its end.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { gitIn } from '../../../packages/revisions/src/fixtures/git-folder.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

/**
 * The plate is 5 mm high at the start. Later checks for “× 5 mm” rest on this number.
 */
const openProject = shareProject({
  prepare: (folder) => writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 5]);'),
});

const rarely = { interval: 500 }; // or Git would take the processor that the application needs

test('a project is saved as it is edited, and its history shows what changed and the model of then', async () => {
  const { app, folder } = await openProject();
  const git = gitIn(folder);
  // The 5 mm plate has to be saved before the next write. Otherwise both texts could go into one
  // revision, and the two rows expected below would not come.
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 8]);');
  // Reads the file from the latest commit and not from the folder, where the new text stands at
  // once and would prove nothing.
  await expect.poll(() => git('show', 'HEAD:plate.scad'), rarely).toBe('cube([30, 20, 8]);');

  await app.click('#saved-state');
  await app.until(`document.querySelectorAll('#history .revision').length === 2`);
  await app.until(`document.querySelector('#history .title')?.textContent === 'plate'`);
  await app.click('#history .revision');
  // The first match is the newest row, so the text has the 8 that was written last. The second row
  // below leads to the 5.
  await app.until(`document.querySelector('#earlier .text')?.textContent.includes('20, 8')`);
  await app.click('#history li:nth-child(2) .revision');
  const isOfThen = `document.querySelector('#earlier .foot')?.textContent.includes('× 5 mm')`;
  await app.until(isOfThen);
  // Brings the model's tab to the front, which takes `#earlier` out of the page while its row
  // stays marked. The next click on that row then has to open the panel again instead of closing
  // the revision.
  await app.inPage(`document.querySelector('[role=tab][aria-label="View of plate.scad"]')
    .dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }))`);
  await app.until(`document.querySelector('#earlier') === null`);
  await app.click('#history li:nth-child(2) .revision'); // it is still marked, and opens again
  await app.until(isOfThen);
  await app.press('#history header', 'Undo: plate'); // the model that this changes comes in front
  // This wait comes before the one for `.foot`: while `#earlier` is still there, its own foot says
  // “× 5 mm” too and could satisfy that check before the undo has changed the model.
  await app.until(`document.querySelector('#earlier') === null`);
  await app.until(`document.querySelector('.foot')?.textContent.includes('× 5 mm')`);

  // The oldest row gets the focus, and then a new save puts a row above it. If the list were built
  // anew, the focus would fall back to the body, whose class is not `revision`.
  await app.inPage(`document.querySelector('#history li:last-child .revision').focus()`);
  writeFileSync(join(folder, 'gear.scad'), 'cube(7);');
  await app.until(`document.querySelector('#history .title')?.textContent === 'gear'`);
  expect(await app.inPage(`document.activeElement.className`)).toBe('revision'); // it is still there
});

test('a file that was deleted is found by its name, and comes back alone', async () => {
  const { app, folder } = await openProject();
  const git = gitIn(folder);
  // The file has to be in one commit and gone from a later one. Written and removed between two
  // saves, it would leave nothing in the history to find.
  writeFileSync(join(folder, 'gear.scad'), 'cube(7);');
  await expect.poll(() => git('ls-files'), rarely).toContain('gear.scad');
  rmSync(join(folder, 'gear.scad'));
  await expect.poll(() => git('ls-files'), rarely).not.toContain('gear.scad');
  // One more change puts another row on top, so the deletion has to be found by the search and not
  // just by being the latest.
  writeFileSync(join(folder, 'plate.scad'), 'cube(2);');
  await expect.poll(() => git('show', 'HEAD:plate.scad'), rarely).toBe('cube(2);');

  await app.click('#saved-state');
  await app.until(`document.querySelector('#history .title')?.textContent === 'plate'`);
  // Setting `value` from a script fires no event, so the `input` event that the search listens to
  // is sent by hand. Part of the name, `gear.sc`, has to be enough.
  await app.inPage(`(() => {
    const field = document.querySelector('#history [type=search]');
    field.value = 'gear.sc';
    field.dispatchEvent(new Event('input', { bubbles: true }));
  })()`);
  await app.until(`document.querySelector('#history .title')?.textContent === 'gear (deleted)'`);
  await app.click('#history .revision');
  await app.until(`document.querySelector('#earlier .bring-back')?.textContent === 'Bring back'`);
  // The row is that of the deletion, yet the picture is of the file as it was before: `cube(7)`
  // measures 7 × 7 × 7.
  await app.until(`document.querySelector('#earlier .foot')?.textContent.includes('7 × 7 × 7')`);
  await app.click('#earlier .bring-back');
  await expect
    .poll(() => git('show', '--format=%s', '--name-status'), rarely)
    .toContain('A\tgear.scad');
  // With an empty format only the changed files are left, and `toBe` compares the whole output.
  // Had the restore taken the rest of the project back as well, `plate.scad` would be listed here
  // beside the added file.
  expect(git('show', '--format=', '--name-status')).toBe('A\tgear.scad');
  expect(readFileSync(join(folder, 'gear.scad'), 'utf8')).toBe('cube(7);');
  await app.until(`document.querySelector('#earlier .bring-back') === null`); // it is there now

  const notice = `document.querySelector('#notice')?.textContent`;
  await app.until(`${notice}?.includes('Undo restore')`);
  // Focuses one panel after another, waits a frame so that the page can react, and collects the
  // class of the notice each time. A set of size 1 means that the class was the same for all of
  // them.
  const places = await app.inPage(`(async () => {
    const places = new Set();
    for (const panel of document.querySelectorAll('.dv-content-container')) {
      panel.focus();
      await new Promise(requestAnimationFrame);
      places.add(document.querySelector('#notice').className);
    }
    return places.size;
  })()`);
  expect(places).toBe(1); // it doesn't jump while somebody works in one panel and another
  await app.press('[role=menu]', 'Close this project'); // nothing can be undone in the next one
  await app.until(`${notice} === ''`);
  // Opens the project again, since the test has closed it.
  await app.click(`#files [title="${folder}"]`);
});

test('what was written right before a deletion comes back with its file or folder', async () => {
  const { app, folder } = await openProject();
  // Each pair has the entry that is deleted in the file list and the file whose text is checked.
  // They differ for a folder: `parts` is deleted, and `parts/size.txt` has to come back.
  for (const [entry, path] of [
    ['note.txt', 'note.txt'],
    ['parts', 'parts/size.txt'],
  ] as const) {
    // For `note.txt` this is the project's folder itself. With `recursive`, `mkdirSync` doesn't
    // fail on a folder that exists.
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), 'first');
    await expect.poll(() => gitIn(folder)('ls-files'), rarely).toContain(path);
    await app.until(`document.querySelector('#files [title="${entry}"]') !== null`);
    // There is deliberately no wait for a commit after this write. Only `first` is known to be in
    // the history when the deletion begins, so `last` can come back only if it is recorded on the
    // way.
    writeFileSync(join(folder, path), 'last');
    await app.inPage(`document.querySelector('#files [title="${entry}"]')
      .dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`);
    await app.press('[role=menu]', 'Delete …');
    await app.press('dialog', 'Delete');
    await expect.poll(() => existsSync(join(folder, path))).toBe(false);

    await app.click('#saved-state');
    // The label names the file and not the folder that was deleted: for `parts/size.txt` it is
    // “Undo: size.txt (deleted)”.
    await app.press('#history header', `Undo: ${basename(path)} (deleted)`);
    await expect.poll(() => existsSync(join(folder, path)), rarely).toBe(true);
    expect(readFileSync(join(folder, path), 'utf8')).toBe('last');
  }
});

test('whoever deletes what stays out of the history is told that no undo brings it back', async () => {
  const { app, folder } = await openProject();
  mkdirSync(join(folder, 'dist'));
  writeFileSync(join(folder, 'dist/part.scad'), 'cube(3);');
  writeFileSync(join(folder, 'note.txt'), 'saved');
  writeFileSync(join(folder, 'note.key'), 'password');
  // Appends, so that the rules that the project may have already stay in force.
  appendFileSync(join(folder, '.gitignore'), 'dist\n*.key\n');
  await expect.poll(() => gitIn(folder)('ls-files'), rarely).toContain('note.txt');
  // An empty detail stands for a dialog without a paragraph, as for `note.txt`, which is in the
  // history and can come back.
  for (const [entry, detail] of [
    ['note.txt', ''],
    ['note.key', 'It stays out of the history, so “Undo” can’t bring it back.'],
    [
      'dist',
      'All files in it are deleted too. “Undo” can’t bring back those that stay out of the history.',
    ],
  ]) {
    await app.until(`document.querySelector('#files [title="${entry}"]') !== null`);
    await app.inPage(`document.querySelector('#files [title="${entry}"]')
      .dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`);
    await app.press('[role=menu]', 'Delete …');
    // The heading names the entry, so the paragraph read next belongs to this dialog. A missing
    // paragraph would otherwise be indistinguishable from a dialog that hasn't opened yet.
    await app.until(`document.querySelector('dialog h2')?.textContent === 'Delete “${entry}”?'`);
    const told = await app.inPage(`document.querySelector('dialog p')?.textContent ?? ''`);
    expect(told).toBe(detail);
    await app.press('dialog', 'Cancel');
    // The next round waits for a dialog again, so this one has to be gone first.
    await app.until(`document.querySelector('dialog') === null`);
  }
});

test('a point that changed several scripts tells whose picture it has, and shows the one that is chosen', async () => {
  const { app, folder } = await openProject();
  const git = gitIn(folder);
  const cube = (size: number) =>
    `const { primitives } = require('@jscad/modeling');
    module.exports = { main: () => primitives.cube({ size: ${size} }) };`;
  const record = join(folder, '.qiv/parameters/wide.js.json');
  mkdirSync(dirname(record), { recursive: true });
  // The active group ends up in the name of the exported file: `wide.js` with “Café” gives
  // `wide-café.stl` at the end of the test. The record is committed before the scripts are
  // written, so that it is no part of the point that is looked at.
  writeFileSync(record, '{"activeGroup": "Café", "groups": {"Café": {"values": {}}}}');
  await expect.poll(() => git('ls-files'), rarely).toContain('wide.js.json');
  // Both scripts are written without a wait between them, because the test needs one revision
  // titled “small, wide”.
  writeFileSync(join(folder, 'small.js'), cube(4));
  writeFileSync(join(folder, 'wide.js'), cube(6));
  await app.click('#saved-state');
  await app.until(`document.querySelector('#history .title')?.textContent === 'small, wide'`);
  await app.click('#history .revision');
  const words = `document.querySelector('#earlier aside')?.textContent`;
  await app.until(`${words}?.includes('The picture shows plate.scad.')`);
  await app.until(`${words}.includes('Undo: small, wide')`); // the last to come above the list
  // Measures where the list with the current entry begins. That makes sense only after the undo
  // button has come, since it stands above the list and would push it down between the two
  // measurements.
  const place = `document.querySelector('#earlier [aria-current]').closest('ul').offsetTop`;
  const before = await app.inPage(place);
  await app.press('#earlier ul', 'wide.js new');
  await app.until(`document.querySelector('#earlier .foot')?.textContent.includes('6 × 6 × 6')`);
  expect(await app.inPage(words)).not.toContain('The picture shows');
  expect(await app.inPage(place)).toBe(before); // or a double click would choose its neighbour
  await app.press('#earlier .formats', 'STL');
  const status = `document.querySelector('#earlier .status')?.textContent`;
  await app.until(`${status}?.includes('Saved wide-café.stl')`);
});

test('a point that changed a part shows the model that is open, once that was there', async () => {
  const { app, folder } = await openProject();
  const git = gitIn(folder);
  // Returns once the latest commit holds the text, so calls that are awaited one after another
  // give separate revisions.
  const save = async (name: string, text: string) => {
    writeFileSync(join(folder, name), text);
    await expect.poll(() => git('show', `HEAD:${name}`), rarely).toBe(text);
  };
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  await save('post.scad', 'height = 10; cube([5, 2, height]);');
  // The included part spans 0 to 5 in x and the second cube 30 to 31, so the whole is 31 wide, 2
  // deep and `height` high. The width tells `gate.scad` from `post.scad`, and the height tells the
  // two saves of the part apart.
  await save('gate.scad', 'include <post.scad>\ntranslate([30, 0]) cube([1, 2, height]);');
  await app.click('#files [title="gate.scad"]');
  await app.until(`document.querySelector('.foot')?.textContent.includes('31 × 2 × 10')`);
  // Only the part changes here, yet the open model grows to 20, as it includes the part.
  await save('post.scad', 'height = 20; cube([5, 2, height]);');
  await app.until(`document.querySelector('.foot')?.textContent.includes('31 × 2 × 20')`);

  await app.click('#saved-state');
  const titles = `[...document.querySelectorAll('#history .title')].map((one) => one.textContent)`;
  await app.until(`${titles}.slice(0, 2).join() === 'post,gate'`);
  const sees = (size: string) =>
    app.until(`document.querySelector('#earlier .foot')?.textContent.includes('${size} mm')`);
  await app.click('#history .revision');
  await sees('31 × 2 × 20');
  expect(await app.inPage(`document.querySelector('#earlier aside').textContent`)).toContain(
    'The picture shows gate.scad.',
  );
  // The third row is the first save of `post.scad`. `gate.scad` didn't exist then, so the picture
  // is of the part alone, 5 × 2 × 10, although the gate is open.
  await app.click('#history li:nth-child(3) .revision');
  await sees('5 × 2 × 10');
  await app.click('#history .revision');
  await sees('31 × 2 × 20');
  // Choosing the part in the list overrides the open model: the same revision now measures 5 × 2 ×
  // 20.
  await app.press('#earlier ul', 'post.scad changed');
  await sees('5 × 2 × 20');
});

test('a restore can be undone until something else changes, and isn’t offered any longer', async () => {
  const { app, folder } = await openProject();
  const notice = `document.querySelector('#notice')?.textContent`;
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  await app.click('#saved-state');
  await app.click('#history li:nth-child(2) .revision');
  await app.press('#earlier', 'Return to this point');
  await app.until(`${notice}?.includes('Undo restore')`);
  // The restore has to be the latest point of the history before the next write. That write then
  // counts as the other change that ends the offer.
  await app.until(
    `document.querySelector('#history header').textContent.includes('Undo: Restored')`,
  );
  writeFileSync(join(folder, 'plate.scad'), 'cube(3);');
  await app.until(`${notice} === ''`);
});

test('a folder that is gone is named, and nothing of it is told of the next project', async () => {
  const { app, folder } = await openProject();
  const notice = `document.querySelector('#notice')?.textContent`;
  await app.press('[role=menu]', 'Close this project');
  // The folder moves while the project is closed, so it is the attempt to open it that finds
  // nothing.
  renameSync(folder, `${folder}-moved`);
  await app.click(`#files [title="${folder}"]`);
  await app.until(`document.querySelector('#files')?.textContent.includes('no folder ${folder}.')`);
  await app.click('#saved-state');
  await app.until(`${notice}?.includes('The history can’t be read.')`);
  await app.press('[role=menu]', 'Close this project');
  await app.until(`${notice} === ''`);
  // The folder goes back to its place first, or the click after it would again find nothing to
  // open.
  renameSync(`${folder}-moved`, folder);
  await app.click(`#files [title="${folder}"]`);
});

test('what was edited just before the application ends is saved, too', async () => {
  const { app, folder } = await openProject();
  const git = gitIn(folder);
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 9]);');
  await app.quit();
  // Read once, without polling: when `quit` has resolved, the commit must be there already. The
  // empty status then shows that no change was left outside of it.
  expect(git('show', 'HEAD:plate.scad')).toBe('cube([30, 20, 9]);');
  expect(git('status', '--porcelain')).toBe('');
});
