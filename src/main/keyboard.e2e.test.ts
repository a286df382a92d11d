/*
 * Drives the whole application through one long session by keyboard, and looks for accessibility
 * barriers at each stop. The steps build on each other: the file opened first is the one whose
 * parameter is changed, exported and restored, and the panels opened on the way are visited again
 * at the end. Conditions are scripts evaluated in the page, and nearly every action is followed by
 * a wait for its effect, since the next key goes to whatever has the focus then.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { findBarriers } from './fixtures/barriers.ts';
import { prepareModel } from './fixtures/chat-in-app.ts';
import { partsShown, startApp } from './fixtures/driven-app.ts';
import { takeKeyboard } from './fixtures/keyboard.ts';

/**
 * The part's name carries the width, so the text of the shown parts tells which value the model
 * was built with: " 20 wide" at first, " 30 wide" after the change.
 */
const plate = `const { cuboid } = require('@jscad/modeling').primitives;
exports.defaultParams = { width: 20 };
exports.main = ({ width }) =>
  Object.assign(cuboid({ size: [width, 10, 5] }), { name: width + ' wide' });
`;

const isInMenu = `document.activeElement.matches('[role=menuitem]')`;
const width = `document.querySelector('#parameters [type=text]')?.value`;
const isSaved = `document.querySelector('#saved-state')?.textContent === 'Saved'`;

const panels = 'Files Parameters History Branches Backup Chat Terminal Machines Web'.split(' ');

const dialogs = [
  ['.project-files', 'New file …'],
  ['.bar', 'Computed results …'],
] as const;

test('whoever has no mouse or hears the window builds a model, exports it, returns to an earlier point, answers the agent and adds a machine', async () => {
  const { home, folder, env } = await prepareModel([
    ({ messages }) => {
      // The number of tool results so far picks the reply: none brings the command, one the
      // questions, and two a text that quotes the second result, which is the answer to the
      // question.
      const answers = messages.filter(({ role }) => role === 'tool');
      const command = { command: 'echo by the agent', reason: 'To try.', domains: ['example.com'] };
      const questions = [{ question: 'Which colour?', options: ['Red', 'Blue'] }];
      if (answers.length === 0) return { calls: [{ name: 'shell', input: command }] };
      if (answers.length === 1) return { calls: [{ name: 'ask_questions', input: { questions } }] };
      return { text: `You say: ${answers[1]!.text}` };
    },
  ]);
  writeFileSync(join(folder, 'plate.jscad.js'), plate);
  writeFileSync(join(folder, 'spare.txt'), '');
  const app = await startApp(home, { folder, env });
  onTestFinished(app.quit);
  await app.until(partsShown);
  const { press, goTo, type, until } = await takeKeyboard(app, home);
  // A soft expectation lets the session go on after a failure, so one run reports the barriers of
  // every place.
  const expectNoBarriers = async (place: string) =>
    expect.soft(await findBarriers(app), place).toEqual([]);
  // Opens a panel from the menu and returns once the focus is inside the dock, where the steps
  // after it begin.
  const openPanel = async (name: string) => {
    await goTo('Panels');
    await press('Enter');
    await until(isInMenu);
    await goTo(name, 'ArrowDown');
    await press('Enter');
    await until(`document.activeElement.closest('.dock')`);
  };

  await expectNoBarriers('the start page');
  await goTo('Open …');
  await press('Enter');
  await until(`document.querySelector('#files [title="plate.jscad.js"]')`);
  await goTo('plate.jscad.js');
  await goTo('spare.txt', 'ArrowDown');
  await press('F2');
  await type('notes.txt');
  await press('Enter');
  await until(`document.activeElement.title === 'notes.txt'`);
  await press('Delete');
  await goTo('Delete');
  await press('Enter');
  // The focus has to land on the neighbouring file after the deletion, because the next Enter
  // opens whatever has it.
  await until(`document.activeElement.title === 'plate.jscad.js'`);
  await press('Enter');
  await until(`${partsShown}?.endsWith(' 20 wide')`);
  await until(isSaved);

  await goTo('Parameters', 'F6');
  await goTo('Width');
  await type('30');
  await press('Enter');
  await until(`${partsShown}.endsWith(' 30 wide')`);
  const record = join(folder, '.qiv/parameters/plate.jscad.js.json');
  await eventually(() => expect(existsSync(record)).toBe(true)); // a busy machine takes long to save the value

  await goTo('View of plate.jscad.js', 'F6');
  await goTo('Export …');
  await press('Enter');
  await until(isInMenu);
  await expectNoBarriers('the formats');
  await goTo('STL', 'ArrowDown');
  await press('Enter');
  await until(`document.querySelector('.status').textContent.startsWith('Saved plate.stl at ')`);

  await openPanel('History');
  // The list needs a later revision than the first, or there would be nothing to return from.
  await until(`document.querySelectorAll('#history .revision').length > 1`);
  await goTo('Start with the files that were there');
  await press('Enter');
  await goTo('Earlier point', 'F6');
  await until(`document.querySelector('#earlier .view')?.ariaLabel`); // a picture has no name until it is built
  await expectNoBarriers('an earlier point');
  await goTo('Return to this point');
  await press('Enter');
  // Returning brings back the width of 20 from before the change, and undoing that brings back 30.
  await until(`${width} === '20'`);
  await goTo('Undo restore');
  await press('Enter');
  await until(`${width} === '30'`);

  await openPanel('Chat');
  await goTo('Message');
  await type('Make it blue.');
  await until(`document.querySelector('#chat [type=submit]:enabled')`);
  await press('Enter');
  await until(`document.querySelector('#chat .ask')`);
  await expectNoBarriers('a command that waits');
  await goTo('Allow in this chat');
  await press('Enter');
  // The waiting command matched ".ask" already, so the legend is what tells that the question has
  // come.
  await until(`document.querySelector('#chat .ask legend')`);
  await expectNoBarriers('a question');
  await goTo('Red');
  await press('ArrowDown');
  await goTo('Answer');
  await press('Enter');
  await until(`document.querySelector('#chat').innerText.includes('You say:')`);

  await openPanel('Machines');
  await goTo('Find machines');
  await press('Enter');
  await goTo('Add Simulated A1 mini …');
  await press('Enter');
  await goTo('Add');
  await press('Enter');
  await until(`document.querySelector('.machine h2')?.textContent.includes('Simulated A1')`);
  // The changed width went into a record of its own under ".qiv", and the return was undone, so
  // the source must be as it was written.
  expect(readFileSync(join(folder, 'plate.jscad.js'), 'utf8')).toBe(plate);

  // From here controls are mostly pressed by place and name, since these rounds look for barriers
  // and not for a way there by keyboard.
  for (const name of panels) {
    await app.press('.bar', name);
    // Waits until the tab is selected and its panel has content, as an empty panel would pass the
    // check for nothing. The braces keep `tab` local to each evaluation.
    await app.until(`{
      const tab = [...document.querySelectorAll('[role=tab][aria-selected=true]')]
        .find(({ innerText }) => innerText.trim() === '${name}');
      document.querySelector('[aria-labelledby="' + tab?.id + '"] .tab-content > *') !== null;
    }`);
    await expectNoBarriers(name);
  }
  await goTo('View of plate.jscad.js', 'F6');
  await goTo('Earlier point', 'ArrowRight');
  await press('Enter');
  await goTo('View of plate.jscad.js', 'ArrowLeft');
  await press('Enter');
  for (const name of ['View', 'Cut', 'Parts', 'Measure']) {
    await app.press('.viewer', name);
    await expectNoBarriers(name);
  }
  // Each dialog must be gone before the next is opened, or the wait for a heading would be met by
  // the old one.
  for (const [place, name] of dialogs) {
    await app.press(place, name);
    await app.until(`document.querySelector('dialog h2')`);
    await expectNoBarriers(name);
    await press('Escape');
    await app.until(`!document.querySelector('dialog')`);
  }
});
