/*
 * Drives the whole app in its window while project folders change on the disk, as they do when an
 * agent works beside a person. Tests write files or use the page by scripts, then wait until the
 * labels of the tabs, the size of the model or the heading of the parameters are as expected. The
 * helpers at the end make these steps. Tests that need a certain room set the width of the body,
 * and undo it at the end so that the next one doesn't inherit it.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { partsShown, type DrivenApp } from '../../../src/main/fixtures/driven-app.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

/**
 * Sorted, so that a comparison doesn't depend on where the tabs are. Capitals come before small
 * letters, which puts "View of plate.js" before "plate.js".
 */
const tabs = `Array.from(document.querySelectorAll('[role=tab]'), (tab) => tab.ariaLabel).sort().join()`;

/**
 * A group of tabs has one selected tab, so this lists what can be seen, not all that is open.
 */
const front = `Array.from(document.querySelectorAll('[role=tab][aria-selected=true]'), (tab) => tab.ariaLabel).sort().join()`;
/**
 * Takes the letters after "View of " up to the first dot: "View of ash.scad,View of fir.scad"
 * gives "ash fir". It is undefined when no view is in front.
 */
const seenViews = `${front}.match(/(?<=View of )[a-z]+/g)?.join(' ')`;
const parametersOf = `document.querySelector('#parameters h2')?.textContent`;
/**
 * A row has to lie wholly within the list. Only rows near the scrolled position are drawn, so this
 * fails when the list has moved but its rows haven't followed. The block's last expression is its
 * value.
 */
const rowInSight = `{
  const list = document.querySelector('#files').getBoundingClientRect();
  Array.from(document.querySelectorAll('#files .row')).some((row) => {
    const { top, bottom } = row.getBoundingClientRect();
    return top >= list.top && bottom <= list.bottom;
  });
}`;

/**
 * Enough rows that the list has to scroll far.
 */
const notes = Array.from({ length: 200 }, (_, index) => `note-${index}.txt`);

const openProject = shareProject({
  prepare(folder) {
    for (const note of notes) writeFileSync(join(folder, note), '');
    // The assembly fails because of its part, so there is an issue that leads from one file to the
    // other.
    const assembly = `const part = require('./part.jscad.js');\nexports.main = () => part.main();`;
    writeFileSync(join(folder, 'assembly.jscad.js'), assembly);
    writeFileSync(
      join(folder, 'part.jscad.js'),
      `exports.main = () => {\n  throw new Error('Too thin');\n};`,
    );
  },
});

test('what a person looks at stays in sight', async () => {
  const { app, folder } = await openProject();
  // Nobody has touched a tab yet, so none of them is preferred when there is more room.
  const widen = (pixels: number) => app.inPage(`document.body.style.width = '${pixels}px'`);
  await widen(800);
  const shown = 'Files,Parameters,View of assembly.jscad.js,assembly.jscad.js';
  await app.until(`${front} === '${shown}'`);
  await widen(1280);
  // The width of the list shows that the new room has been used. Checked sooner, the tabs would
  // still be those of the narrow window.
  await app.until(`document.querySelector('#files').clientWidth > 400`);
  await app.until(`${front} === '${shown}'`);

  await app.click('.issues button'); // leads to part.jscad.js
  // The text changes to the part, while the view stays with the assembly that requires it.
  await app.until(`${front} === 'Files,Parameters,View of assembly.jscad.js,part.jscad.js'`);

  const scroll = `document.querySelector('#files').scrollTop = 3000`;
  await app.inPage(scroll);
  await app.until(`document.querySelector('#files [title="note-130.txt"]') !== null`);
  await widen(800);
  await app.until(`document.querySelector('#files').clientWidth < 400`);
  await app.until(rowInSight);
  await widen(1280);
  await app.until(`document.querySelector('#files').clientWidth > 400`);
  await app.until(rowInSight);
  await app.inPage(scroll);
  await app.until(`document.querySelector('#files [title="note-130.txt"]') !== null`);
  // The row that has the focus is about to vanish. The list must not jump to its start because of
  // that, which the scroll position shows further down.
  await app.inPage(`document.querySelector('#files [title="note-130.txt"]').focus()`);
  rmSync(join(folder, 'note-130.txt'));
  await app.until(`document.querySelector('#files [title="note-130.txt"]') === null`);
  // Matches the texts but not the views, whose labels end in the same way.
  const closeText = `document.querySelector('[role=tab][aria-label$=".jscad.js"]:not([aria-label^="View"]) .close')`;
  await app.until(`${closeText}?.click(); ${closeText} === null`); // the list's neighbour goes with the last one
  expect(await app.inPage(`document.querySelector('#files').scrollTop`)).toBeGreaterThan(2000);
  // About twenty rows are left, far fewer than the list was scrolled by, so it has to come back to
  // where rows are. One of the notes is gone already, and without `force` its removal would throw.
  for (const note of notes.slice(20)) rmSync(join(folder, note), { force: true });
  await app.until(`document.querySelector('#files .rows').clientHeight < 1000`);
  await app.until(rowInSight);
  await app.inPage(`document.body.style.width = ''`);
});

test('a model is written in the window, and the tabs are where the person or the agent has put them', async () => {
  const { app, folder } = await openProject();
  const model = join(folder, 'box.jscad.js');
  // Only the last line ends in \r\n. An edit in the window must leave each line's ending as it
  // was, which the pattern below checks.
  writeFileSync(
    model,
    `const { cuboid } = require('@jscad/modeling').primitives;
exports.main = ({ width }) => Object.assign(cuboid({ size: [width, 1, 1] }), { name: 'Box' });
exports.defaultParams = { width: 1 };\r\n`,
  );
  const recordOf = (path: string) => join(folder, `.qiv/parameters/${path}.json`);
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  // The recorded 7 differs from the default of 1, so it can be told later whether the values have
  // moved along with the file.
  const values = { activeGroup: 'a', groups: { a: { values: { width: 7 } } } };
  writeFileSync(recordOf('box.jscad.js'), JSON.stringify(values));
  writeFileSync(join(folder, 'notes.md'), '# Notes');
  // Only rows in sight are there, and the list may still be on its way to another one.
  await app.until(`{
    document.querySelector('#files').scrollTop = 0;
    const row = document.querySelector('#files [title="box.jscad.js"]');
    row?.click();
    row !== null;
  }`);
  await app.until(
    `${partsShown}?.endsWith('Box') && document.querySelector('.code .cm-content')?.textContent.includes('Box')`,
  );
  const ids = (await app.inPage(
    `Array.from(document.querySelectorAll('[id]'), ({ id }) => id)`,
  )) as string[];
  // Keeps each id that has already occurred further up in the page.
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
  expect(readFileSync(model, 'utf8')).toMatch(/name: 'Big Box' }\);\n.*\r\n$/);

  // Its name leads into a folder that isn't there yet.
  await rename(app, 'box.jscad.js', 'lib/new/crate.jscad.js');
  // The comma tells the text's tab from the view's, where "View of " stands before the name.
  await app.until(
    `${tabs}.includes('View of crate.jscad.js') && ${tabs}.includes(',crate.jscad.js')`,
  );
  await app.until(`document.querySelector('#parameters input')?.value === '7'`);
  expect(existsSync(recordOf('lib/new/crate.jscad.js'))).toBe(true);

  const layout = join(folder, '.qiv/layout.json');
  // Writes the record directly, so the app has to hear of it from the disk.
  const arrange = (root: object) => writeFileSync(layout, JSON.stringify({ version: 1, root }));
  mkdirSync(join(folder, '.qiv'), { recursive: true });
  arrange({
    direction: 'row',
    children: [{ tabs: [{ kind: 'file', path: 'notes.md' }] }, { tabs: [{ kind: 'model' }] }],
  });
  const arranged = 'View of crate.jscad.js,notes.md';
  await app.until(`${tabs} === '${arranged}'`);

  // The mark is lost with the old page, so its absence shows that a new one has been loaded.
  await app.inPage(`globalThis.isOldPage = true; location.reload()`);
  // Sooner than it is known how the tabs were arranged.
  await app.until(`{
    const entries = Array.from(document.querySelectorAll('[role=menuitem]'));
    const history = entries.find(({ textContent }) => textContent === 'History');
    if (!globalThis.isOldPage) history?.click();
    !globalThis.isOldPage && history !== undefined;
  }`);
  // The panel opened early has to survive the arrangement that is read after it.
  await app.until(`${tabs} === 'History,${arranged}'`);
});

const openOtherProject = shareProject({
  prepare: (folder) => writeFileSync(join(folder, 'plate.js'), ''),
});

test('a file that began empty is shown once it is a model, whoever writes it', async () => {
  const { app, folder } = await openOtherProject();
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  const cube = `exports.main = () => require('@jscad/modeling').primitives.cube();`;
  // The text comes from outside the window, and the model has to appear without a click.
  writeFileSync(join(folder, 'plate.js'), cube);
  await app.until(`${front} === 'Files,Parameters,View of plate.js,plate.js'`);

  const type = (text: string) =>
    app.inPage(`document.execCommand('insertText', false, ${JSON.stringify(text)})`);
  await app.press('.project-files', 'New file');
  await app.until(`document.activeElement.matches('dialog input')`);
  await app.inPage(`document.activeElement.select()`);
  await type('lid.js');
  await app.click('dialog [type=submit]');
  await app.until(`document.activeElement.matches('.cm-content')`);
  // Neither the word in the comment nor an export other than main makes this a model.
  await type('/* By default, it only helps. */ exports.wall = 2; ');
  // Once the text is on the disk, a view that still shows plate.js does so by choice and not
  // because it is late.
  await eventually(() => expect(readFileSync(join(folder, 'lid.js'), 'utf8')).toMatch(/wall/));
  await app.until(`${front} === 'Files,Parameters,View of plate.js,lid.js'`); // "lid.js, not saved yet" before
  // Now there is a main function, and the view moves from plate.js to the new file.
  await type(cube);
  await app.until(`${front} === 'Files,Parameters,View of lid.js,lid.js'`);
});

test('whoever mistypes the ending of a new model is told, and led to its shape', async () => {
  const { app } = await openOtherProject();
  // Serves the dialog for a new file as well as the one for a new name.
  const nameIt = async (name: string) => {
    await app.until(`document.activeElement.matches('dialog input')`);
    await app.inPage(`document.activeElement.select()`);
    await app.inPage(`document.execCommand('insertText', false, ${JSON.stringify(name)})`);
    await app.click('dialog [type=submit]');
  };
  await app.press('.project-files', 'New file');
  await nameIt('lid.sacd');
  await app.until(`document.querySelector('#notice').textContent.includes('“.sacd”')`);
  await app.until(`document.activeElement.matches('.cm-content')`);
  await app.inPage(`document.execCommand('insertText', false, 'cube(4);')`);
  // The notice itself offers the way out. With the right ending, the text typed before becomes a
  // model.
  await app.press('#notice', 'Rename');
  await nameIt('lid.scad');
  await app.until(`${front} === 'Files,Parameters,View of lid.scad,lid.scad'`);
  await app.press('.project-files', 'New file');
  await nameIt('box.sacd');
  await app.until(`document.querySelector('#notice').textContent.includes('box.sacd')`);
  await app.press('.project-files', 'New file');
  await nameIt('box.scad');
  // Making the file anew under the right ending settles the matter as well, so the notice goes
  // without its button being used.
  await app.until(`document.querySelector('#notice').textContent === ''`);
});

test('a file of modules leaves its model in view, also while half a number stands there, until one is called', async () => {
  const { app, folder } = await openOtherProject();
  const write = (text: string) => writeFileSync(join(folder, 'screws.scad'), text);
  const screws = 'module screw() cube([2, 3, 9]);';
  write(`wall = 3;\n${screws}`);
  // A cube of 4 mm joined with a screw of 2 × 3 × 9 mm is 9 mm high, which shows that the module
  // has been found.
  writeFileSync(join(folder, 'box.scad'), 'use <screws.scad>\ncube(4); screw();');
  // Tabs and size are asked for in one expression, so both have to be right at the same moment.
  const sees = (model: string, text: string, size: string) =>
    app.until(`${front} === 'Files,Parameters,View of ${model},${text}' &&
      document.querySelector('.viewer .size')?.textContent.includes('${size}')`);
  await openToStay(app, 'box.scad');
  await sees('box.scad', 'box.scad', '× 9 mm');
  await openToStay(app, 'screws.scad');
  await app.until(`document.querySelector('.cm-content')?.textContent.includes('module screw')`);
  await sees('box.scad', 'screws.scad', '× 9 mm');

  // The text can't be parsed now, so it can't be seen from it that it holds nothing but modules.
  // That must not pull the view away from the box.
  write(`wall = ;\n${screws}`);
  const problem = `document.querySelector('.issues')?.textContent.includes('screws.scad, line 1')`;
  await app.until(problem);
  // Goes to the box and back while the error stands, as the choice of a tab decides anew what is
  // in view.
  for (const path of ['box.scad', 'screws.scad']) {
    await openToStay(app, path);
    await sees('box.scad', path, '× 9 mm');
  }
  write(`wall = 4;\n${screws}`);
  await app.until(`!${problem}`);
  await sees('box.scad', 'screws.scad', '× 9 mm');

  // The call gives the file a shape of its own, and the view follows to it.
  write(`wall = 4;\n${screws}\nscrew();`);
  await sees('screws.scad', 'screws.scad', '2 × 3 × 9 mm');
  write(`wall = 4;\n${screws}`);
  await sees('box.scad', 'screws.scad', '× 9 mm');
  write(`wall = 4;\n${screws}\nscrew();`);
  await sees('screws.scad', 'screws.scad', '2 × 3 × 9 mm');
  // The box is chosen while the other file is still a model, so the view has to go by the chosen
  // text and not by the latest change.
  await app.inPage(chooseTab('box.scad'));
  await sees('box.scad', 'box.scad', '× 9 mm');
});

test('the view follows to the text of another model, but not to a part, and finds each as it was left', async () => {
  const { app, folder } = await openOtherProject();
  writeFileSync(join(folder, 'bolt.scad'), 'module bolt() cube(4);\nbolt();');
  // The plate is 2 mm high, but the bolt in its corner reaches 4 mm, hence the size of 40 × 30 × 4
  // mm.
  writeFileSync(join(folder, 'frame.scad'), 'use <bolt.scad>\ncube([40, 30, 2]);\nbolt();');
  writeFileSync(join(folder, 'tag.scad'), 'width = 25;\ncube([width, 10, 1]);');
  const sees = (model: string, text: string, size: string) =>
    app.until(`${front} === 'Files,Parameters,View of ${model},${text}' &&
      document.querySelector('.viewer .size')?.textContent.includes('${size}')`);
  await openToStay(app, 'bolt.scad');
  await sees('bolt.scad', 'bolt.scad', '4 × 4 × 4 mm');
  await openToStay(app, 'tag.scad');
  await sees('tag.scad', 'tag.scad', '25 × 10 × 1 mm');
  await openToStay(app, 'frame.scad');
  await sees('frame.scad', 'frame.scad', '40 × 30 × 4 mm');

  const key = (name: string) => `document.querySelector('.viewer canvas')
    .dispatchEvent(new KeyboardEvent('keydown', { key: '${name}', bubbles: true }))`;
  // One end of a line in the gizmo moves when the camera turns, so it serves as a measure of the
  // direction.
  const gizmo = `document.querySelector('.viewer .gizmo line').getAttribute('x2')`;
  await app.inPage(`for (let step = 0; step < 9; step += 1) ${key('ArrowLeft')}`);
  // The gizmo is read after the next frame, when the turn has been drawn.
  await app.inPage(`new Promise(requestAnimationFrame)`);
  const turned = await app.inPage(gizmo);

  await app.inPage(chooseTab('bolt.scad'));
  // The frame uses the bolt, so the text of the bolt is read beside the frame.
  await sees('frame.scad', 'bolt.scad', '40 × 30 × 4 mm');
  await app.inPage(chooseTab('tag.scad'));
  await sees('tag.scad', 'tag.scad', '25 × 10 × 1 mm');
  await app.until(`document.querySelector('#parameters h2')?.textContent === 'tag.scad'`);
  // The tag has its own direction. The turn of the frame must not be carried over.
  expect(await app.inPage(gizmo)).not.toBe(turned);
  await app.inPage(chooseTab('frame.scad'));
  await sees('frame.scad', 'frame.scad', '40 × 30 × 4 mm');
  const isAsLeft = `${gizmo} === ${JSON.stringify(turned)}`;
  await app.until(isAsLeft);
  // Renamed once while it is in view and once, further down, while another model is. The direction
  // has to follow the new name in both cases.
  await rename(app, 'frame.scad', 'rack.scad');
  await sees('rack.scad', 'rack.scad', '40 × 30 × 4 mm');
  await app.until(isAsLeft);
  await app.inPage(chooseTab('tag.scad'));
  await sees('tag.scad', 'tag.scad', '25 × 10 × 1 mm');
  await rename(app, 'rack.scad', 'shelf.scad');
  await app.until(`${tabs}.includes('shelf.scad')`);
  await app.inPage(chooseTab('shelf.scad'));
  await sees('shelf.scad', 'shelf.scad', '40 × 30 × 4 mm');
  await app.until(isAsLeft);

  // Ends with the tag, so whatever is still being built for the others must not replace it.
  for (const name of ['bolt', 'tag', 'shelf', 'bolt', 'shelf', 'tag']) {
    await app.inPage(chooseTab(`${name}.scad`));
    // Quicker than any of them is built. A tab comes to the front a moment after its click; until then, a click on the one
    // that is still there does nothing.
    await app.until(`${front}.endsWith(',${name}.scad')`);
  }
  await sees('tag.scad', 'tag.scad', '25 × 10 × 1 mm');
});

test('a model that is opened goes to the view that has it, or else to the one that was used last', async () => {
  const { app, folder } = await openOtherProject();
  for (const name of ['ash', 'elm', 'fir', 'oak', 'pine']) {
    writeFileSync(join(folder, `${name}.scad`), 'height = 40;\ncube(height);');
  }
  // The first argument lists the views in front by name, in alphabetical order, and the second is
  // the model whose parameters are shown.
  const sees = (views: string, chosen: string) =>
    app.until(`${seenViews} === '${views}' && ${parametersOf} === '${chosen}.scad'`);
  const widen = (pixels: number) => app.inPage(`document.body.style.width = '${pixels}px'`);
  await widen(1280);
  await openToStay(app, 'ash.scad');
  await sees('ash', 'ash');
  // The empty object is the main view, which has no path of its own and goes on showing ash.
  arrangeViews(folder, [{}], [{ path: 'elm.scad' }], [{ path: 'pine.scad' }]);
  await app.until(`${seenViews} === 'ash elm pine'`);

  await openToStay(app, 'elm.scad');
  await sees('ash elm pine', 'elm');
  // No view has fir, so it replaces elm in the view that was used last.
  await openToStay(app, 'fir.scad');
  await sees('ash fir pine', 'fir');
  // The renamed model is in a view that isn't the chosen one. Its label changes, but the
  // parameters stay with fir.
  await rename(app, 'pine.scad', 'yew.scad');
  await sees('ash fir yew', 'fir');

  mkdirSync(join(folder, '.qiv/views'), { recursive: true });
  // A saved view of elm lies behind the main view. Opening elm has to replace fir all the same,
  // and not bring up the saved view.
  const saved = { version: 1, title: 'Cut open', entryPath: 'elm.scad' };
  writeFileSync(join(folder, '.qiv/views/cut.json'), JSON.stringify(saved));
  const views = [[{}, { kind: 'view', id: 'cut' }], [{ path: 'fir.scad' }], [{ path: 'yew.scad' }]];
  arrangeViews(folder, ...views);
  await app.until(`${tabs}.includes('Cut open')`);
  await openToStay(app, 'elm.scad');
  await sees('ash elm yew', 'elm');
  await openToStay(app, 'fir.scad');
  await sees('ash fir yew', 'fir');

  // There is room for one view, and it has to be the one that was used last. What is opened
  // meanwhile goes into that one too, so the others are as before when the room is back.
  await widen(800);
  await sees('fir', 'fir');
  await openToStay(app, 'oak.scad');
  await sees('oak', 'oak');
  await widen(1280);
  await sees('ash oak yew', 'oak');

  arrangeViews(folder, [{ path: 'oak.scad' }], [{ path: 'yew.scad' }]); // without the main view
  await app.until(`${seenViews} === 'oak yew'`);
  await reload(app);
  // The width was set on the page that is gone.
  await widen(1280);
  await sees('oak yew', 'oak');
  await app.inPage(`document.body.style.width = ''`);
});

test('the parameters are those of a view that is seen, however the tabs are arranged', async () => {
  const { app, folder } = await openOtherProject();
  for (const name of ['ash', 'elm', 'fir']) {
    writeFileSync(join(folder, `${name}.scad`), 'height = 40;\ncube(height);');
  }
  const [elm, fir] = [{ path: 'elm.scad' }, { path: 'fir.scad' }];
  const sees = (views: string, chosen: string) =>
    app.until(`${seenViews} === '${views}' && ${parametersOf} === '${chosen}.scad'`);
  const widen = (pixels: number) => app.inPage(`document.body.style.width = '${pixels}px'`);
  await widen(1280);
  arrangeViews(folder, [{}], [fir]);
  await app.until(`${seenViews}?.endsWith('fir')`);
  await openToStay(app, 'ash.scad');
  await sees('ash fir', 'ash');
  // The main view is now hidden behind elm. The parameters must not stay with ash, which nobody
  // can see.
  arrangeViews(folder, [elm, {}], [fir]); // the first one of a group is in front
  await sees('elm fir', 'elm');
  await reload(app);
  await widen(1280);
  await sees('elm fir', 'elm');

  await openToStay(app, 'fir.scad');
  await sees('elm fir', 'fir');
  // Only one view has room, and the parameters decide that it is fir.
  await widen(800);
  await sees('fir', 'fir');
  // Another panel joins while it is narrow, which must not change the chosen view.
  arrangeViews(folder, [elm, {}], [fir], [{ kind: 'panel', id: 'history' }]);
  await app.until(`${front}.includes('History')`);
  await sees('fir', 'fir');
  arrangeViews(folder, [{}, elm], [fir]);
  await sees('ash', 'ash');

  await widen(1280);
  await openToStay(app, 'fir.scad');
  await sees('ash fir', 'fir');
  await app.click('#saved-state');
  await app.click('#history .revision');
  // "Earlier point" sorts before "Files", so it is looked for at the start. It covers fir, and ash
  // is the one view left in sight.
  await app.until(`${front}.startsWith('Earlier point') && ${seenViews} === 'ash'`);
  await app.click('#history .revision'); // which hides that point again
  await app.until(`!${tabs}.includes('Earlier point') && ${seenViews} === 'ash fir'`);
  await app.click('#history .revision');
  await app.until(`${front}.startsWith('Earlier point') && ${seenViews} === 'ash'`);
  await app.inPage(chooseTab('Parameters'));
  await app.until(`document.querySelector('#parameters input') !== null`);
  // The parameters are still those of fir, although the earlier point hides it. Leaving the field
  // ends the edit, and fir has to come back to the front.
  await app.inPage(`document.querySelector('#parameters input').select();
    document.execCommand('insertText', false, '50');
    document.activeElement.blur()`);
  await sees('ash fir', 'fir'); // whose new height is to be seen
  await app.click('[role=tab][aria-label="Earlier point"] .close'); // it outlasts other arrangements
  await app.until(`!${tabs}.includes('Earlier point')`);
  await app.inPage(`document.body.style.width = ''`);
});

test('a view that is closed leaves the parameters to one that is seen, not to one behind a tab', async () => {
  const { app, folder } = await openOtherProject();
  for (const name of ['elm', 'oak', 'pine']) {
    writeFileSync(join(folder, `${name}.scad`), 'height = 40;\ncube(height);');
  }
  const parametersAreOf = (path: string) =>
    app.until(`document.querySelector('#parameters h2')?.textContent === '${path}'`);
  const frontViewOf = (path: string) =>
    `[role=tab][aria-label="View of ${path}"][aria-selected=true]`;
  await openToStay(app, 'pine.scad');
  await parametersAreOf('pine.scad');
  await chooseFrom(app, '#files [title="oak.scad"]', 'Open in another view');
  await parametersAreOf('oak.scad');
  await chooseFrom(app, '#files [title="elm.scad"]', 'Open in another view');
  await parametersAreOf('elm.scad');
  // Until then, elm hid oak in a shared group. Afterwards both are in front, and pine is still
  // behind a tab.
  await chooseFrom(app, frontViewOf('elm.scad'), 'Split to the right');
  await app.until(`${front}.includes('View of elm.scad,View of oak.scad')`);
  // A panel is in use when the view is closed, so the next view can't be picked merely by where
  // the focus is.
  await app.inPage(chooseTab('Parameters'));
  await app.click(`${frontViewOf('elm.scad')} .close`);
  await parametersAreOf('oak.scad');
});

test('a tab that is closed gives way to the one that it hid, also where an agent has put the tabs', async () => {
  const { app, folder } = await openOtherProject();
  for (const name of ['elm', 'oak', 'pine'])
    writeFileSync(join(folder, `${name}.scad`), 'cube(9);');
  // Oak is in front and elm behind it from the start. When pine is closed, oak has to return, as
  // it was the one that pine hid.
  arrangeViews(folder, [{ path: 'oak.scad' }, { path: 'elm.scad' }]);
  await app.until(`${tabs}.includes('View of elm.scad') && ${seenViews} === 'oak'`);
  await chooseFrom(app, '#files [title="pine.scad"]', 'Open in another view');
  await app.until(`${seenViews} === 'pine'`);
  await app.click('[role=tab][aria-label="View of pine.scad"] .close');
  await app.until(`${seenViews} === 'oak'`);
});

test('views that are split off one by one get the same room', async () => {
  const { app, folder } = await openOtherProject();
  const paths = ['ash.scad', 'elm.scad', 'fir.scad', 'oak.scad', 'yew.scad'];
  for (const path of paths) writeFileSync(join(folder, path), 'cube(9);');
  await app.inPage(`document.body.style.width = '1600px'`);
  arrangeViews(
    folder,
    paths.map((path) => ({ path })),
  );
  await app.until(`${tabs}.includes('View of yew.scad')`); // or an earlier arrangement would be split
  // Viewers behind a tab have no width and are filtered out.
  const widths = `Array.from(document.querySelectorAll('.viewer'), (view) => view.clientWidth).filter(Boolean)`;
  for (const [index, path] of paths.slice(1).entries()) {
    await chooseFrom(app, `[role=tab][aria-label="View of ${path}"]`, 'Split to the right');
    // The first split makes two visible views, so the turn with index 0 waits for 2. Waiting
    // matters, as the next split starts from this arrangement.
    await app.until(`${widths}.length === ${index + 2}`);
  }
  // Halving one view at each split would leave very different widths. A few pixels may differ
  // because of rounding.
  await app.until(`Math.max(...${widths}) - Math.min(...${widths}) <= 3`);
  await app.inPage(`document.body.style.width = ''`);
});

test('a file that is renamed leaves the tabs and their sizes as they were', async () => {
  const { app, folder } = await openOtherProject();
  for (const name of ['notes.md', 'sizes.md']) writeFileSync(join(folder, name), '');
  // Sizes unlike an even split show whether the rename builds the groups anew.
  const files = { tabs: [{ kind: 'panel', id: 'files' }], size: 0.7 };
  const text = { tabs: [{ kind: 'file', path: 'notes.md' }], size: 0.3 };
  const root = { direction: 'column', children: [files, text] };
  mkdirSync(join(folder, '.qiv'), { recursive: true });
  writeFileSync(join(folder, '.qiv/layout.json'), JSON.stringify({ version: 1, root }));
  await app.inPage(`document.body.style.width = '1280px'`);
  // A list this wide has the whole row to itself, so the column from the record is in place before
  // its height is measured.
  await app.until(
    `${tabs} === 'Files,notes.md' && document.querySelector('#files').clientWidth > 1000`,
  );
  const height = `document.querySelector('#files').clientHeight`;
  const before = await app.inPage(height);
  await rename(app, 'notes.md', 'plans.md');
  await app.until(`${tabs} === 'Files,plans.md'`);
  expect(await app.inPage(height)).toBe(before);
  await app.inPage(`document.body.style.width = ''`);

  await openToStay(app, 'sizes.md');
  await rename(app, 'plans.md', 'ideas.md');
  await app.until(`${tabs}.includes('ideas.md')`);
  // The renamed text was behind this one, and its new name must not bring it to the front.
  await app.until(`${front}.endsWith(',sizes.md')`);
});

test('the text that was used last stays in front when the panels are put back', async () => {
  const { app, folder } = await openOtherProject();
  for (const name of ['first.md', 'last.md']) {
    writeFileSync(join(folder, name), '');
    await openToStay(app, name);
    await app.until(`${front}.includes('${name}')`);
  }
  // Each text now has a group of its own, so both are in front and only their last use tells them
  // apart.
  await chooseFrom(app, '[role=tab][aria-label="last.md"]', 'Split to the right');
  await app.until(`${front}.includes('first.md')`);
  await app.inPage(chooseTab('first.md'));
  const close = `[role=tab][aria-label="Parameters"] .close`; // another test may have closed it
  await app.inPage(`document.querySelector('${close}')?.click()`);
  await app.until(`!${tabs}.includes('Parameters')`);
  // The last tab used is a panel, so the app has to remember the text that was used before it.
  await app.inPage(chooseTab('Files'));
  await app.press('[role=menu]', 'Arrange the panels as at first');
  await app.until(`${tabs}.includes('Parameters')`);
  expect(await app.inPage(front)).toContain('first.md');
});

test('a tab that has no room is chosen from a list over the panels', async () => {
  const { app, folder } = await openOtherProject();
  // Three long names need more room than the row of tabs has.
  for (const part of ['axle', 'bearing', 'chain']) {
    const name = `what-was-measured-of-the-${part}.md`;
    writeFileSync(join(folder, name), '');
    await openToStay(app, name);
  }
  await app.click('.dv-tabs-overflow-dropdown-default');
  const label = '.dv-tabs-overflow-container .tab-label';
  await app.until(`document.querySelector('${label}') !== null`);
  // Asks what really lies at the corner of the label. If a panel covered the list, nothing would
  // be found or clicked, and `chosen` would not be a string.
  const chosen = await app.inPage(`{
    const { x, y } = document.querySelector('${label}').getBoundingClientRect();
    const seen = document.elementFromPoint(x + 1, y + 1).closest('${label}');
    seen?.click();
    seen?.title;
  }`);
  expect(chosen).toBeTypeOf('string');
  await app.until(`${front}.split(',').includes('${chosen}')`);
});

test('an example brings its text and the values chosen for it to a project that has others open, beside what others made of it', async () => {
  const { app, folder } = await openOtherProject();
  // The project that examples are put into is prepared with a text and tabs of its own before
  // anything is opened there.
  const home = join(folder, '../Documents/Qiv');
  mkdirSync(join(home, '.qiv'), { recursive: true });
  writeFileSync(join(home, 'notes.md'), '');
  // The parameters are behind the other panel in the record, but have to be in front once the
  // example is there.
  const panels = ['parameters', 'machines'].map((id) => ({ kind: 'panel', id }));
  const root = {
    direction: 'column',
    children: [
      { tabs: [{ kind: 'file', path: 'notes.md' }] },
      { tabs: [{ kind: 'model' }] },
      { tabs: panels, active: 1 }, // as after a print
    ],
  };
  writeFileSync(join(home, '.qiv/layout.json'), JSON.stringify({ version: 1, root }));
  await app.inPage(`Array.from(document.querySelectorAll('[role=menuitem]'))
    .find(({ textContent }) => textContent === 'Close this project').click()`);
  await app.click('#parameters [type=checkbox]'); // without screws
  await app.click('#files .main'); // "Start with this example"
  await app.until(`${front} === 'Parameters,View of bracket.jscad.ts,bracket.jscad.ts'`);
  expect(await app.inPage(tabs)).toContain('notes.md');
  const shows = (size: string, name = 'bracket.jscad.ts') =>
    app.until(`${front}.endsWith('${name}') &&
      document.querySelector('.foot')?.textContent.includes('${size}')`);
  // This size belongs to the choice without screws. With the box left as it is at first, the same
  // example measures 60 × 57 × 57 mm.
  await shows('60 × 45 × 45 mm');

  const startAgain = async () => {
    await app.press('[role=menu]', 'Close this project');
    await app.click('#files .main');
  };
  // The first turn differs from the bracket that is there, so it gets a file of its own. The
  // second turn is the same as that one and has to use it again, without a third file.
  for (let time = 0; time < 2; time += 1) {
    await startAgain();
    await shows('60 × 57 × 57 mm', 'bracket 2.jscad.ts');
  }
  expect(existsSync(join(home, 'bracket 3.jscad.ts'))).toBe(false);
  // The values left behind are those without screws. The new file of that name must not take them
  // over, which its size shows.
  rmSync(join(home, 'bracket.jscad.ts')); // its values stay
  await startAgain();
  await shows('60 × 57 × 57 mm');
});

/** Writes the record of the tabs, as an agent does: the files and the parameters beside groups of views. */
function arrangeViews(folder: string, ...groups: readonly object[][]): void {
  const panels = ['files', 'parameters'].map((id) => ({ tabs: [{ kind: 'panel', id }] }));
  // The kind comes first, so a tab that names its own, such as a saved view or a panel, overrides
  // it. An empty object becomes the main view.
  const views = groups.map((tabs) => ({ tabs: tabs.map((tab) => ({ kind: 'model', ...tab })) }));
  const root = { direction: 'row', children: [...panels, ...views] };
  mkdirSync(join(folder, '.qiv'), { recursive: true });
  writeFileSync(join(folder, '.qiv/layout.json'), JSON.stringify({ version: 1, root }));
}

async function reload(app: DrivenApp): Promise<void> {
  await app.inPage(`globalThis.isOldPage = true; location.reload()`);
  // Rows in the list show that the project is open again, not just that the page has loaded.
  await app.until(`!globalThis.isOldPage && document.querySelector('#files .row') !== null`);
}

/** Opens a file as a double click does, so that its tab stays when another one is opened. */
async function openToStay(app: DrivenApp, path: string): Promise<void> {
  // Waits for the row to be drawn, and sends the event in the same step in which it is found.
  await app.until(`{
    const row = document.querySelector('#files [title="${path}"]');
    row?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
    row !== null;
  }`);
}

/**
 * Gives a script to run and does nothing itself. The whole label has to match, so "bolt.scad"
 * doesn't choose "View of bolt.scad". The tab has to be there already, or the script throws.
 */
function chooseTab(title: string): string {
  return `document.querySelector('[role=tab][aria-label="${title}"]')
    .dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }))`;
}

async function rename(app: DrivenApp, path: string, name: string): Promise<void> {
  const row = `document.querySelector('#files [title="${path}"]')`;
  await app.until(`${row}?.focus(); ${row}?.tabIndex === 0`); // it may not be drawn yet
  await app.inPage(
    `${row}.dispatchEvent(new KeyboardEvent('keydown', { key: 'F2', bubbles: true }))`,
  );
  await app.until(`document.querySelector('dialog input') !== null`);
  // The whole name is selected first, so the new one replaces its ending too. It may contain
  // folders.
  await app.inPage(`document.querySelector('dialog input').select();
    document.execCommand('insertText', false, '${name}')`);
  await app.click('dialog [type=submit]');
}

async function chooseFrom(app: DrivenApp, menuOf: string, item: string): Promise<void> {
  // `dispatchEvent` gives true or false, so undefined means that the element isn't there yet.
  // Selectors contain quotes and are therefore passed as JSON.
  await app.until(`document.querySelector(${JSON.stringify(menuOf)})
    ?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true })) !== undefined`);
  await app.press('[role=menu]', item);
}
