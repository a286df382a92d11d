/*
 * Drives the whole app through printing a model on simulated printers, from the picture to a job
 * that is done or cancelled. Both tests open a model file, add a printer with addPrinter and then
 * wait for what the job card says. The steps build on each other: files are rewritten while a job
 * waits, and the counts of jobs follow from all that was printed, replaced or withdrawn before.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { installStandIn } from '../../../packages/plugins/bambu-studio/src/testing/index.ts';
import {
  createHomeFolder,
  startApp,
  type DrivenApp,
} from '../../../src/main/fixtures/driven-app.ts';

/** With a wall beside it that no nozzle can print. */
const bracket = `
  const { cuboid } = require('@jscad/modeling').primitives;
  module.exports = { main: () => [
    cuboid({ size: [30, 20, 2], center: [0, 0, 1] }),
    Object.assign(cuboid({ size: [0.1, 20, 2], center: [20, 0, 1] }), { name: 'Wall' }),
  ] };`;

test('a model is printed on a printer from its picture, with the spool that is chosen', async () => {
  const home = createHomeFolder();
  // Such hooks run in reverse order, so the app, registered later, quits before its home folder is
  // removed.
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const model = join(folder, 'bracket.js');
  writeFileSync(model, bracket);
  const app = await startApp(home, { args: [model], env: { QIV_SECRETS: 'file' } });
  onTestFinished(app.quit);
  // The words land inside a quoted string of the page's script. A straight quote would end that
  // string, and "\\n" arrives there as a line break, as between a label and its number.
  const cardSays = (words: string) =>
    app.until(`document.querySelector('#machines .jobs')?.innerText.includes('${words}')`);

  await addPrinter(app, 'Simulated A1 mini');

  const project = join(home, 'Documents', 'bracket'); // files opened alone are copied there
  await app.press('.toolbar', 'Parts');
  // Hides the wall, so that the print has a part which the picture doesn't show.
  await app.click('.tool [aria-label="Show Wall"]');
  await app.press('.viewer', 'Print on Simulated A1 mini');
  await cardSays('The print also has “Wall”, which is hidden.');
  await cardSays('Load A1 first.');
  await app.until(`document.querySelector('.viewer .status').textContent === ''`); // nothing hides the model
  // A value set by script fires no event, so the change is dispatched by hand. Slots count from 0:
  // 0 is A1 and 1 is A2.
  const takeFrom = (slot: number) =>
    app.inPage(`{
      const slots = document.querySelector('#machines .filament select');
      slots.value = ${slot};
      slots.dispatchEvent(new Event('change', { bubbles: true }));
    }`);
  await takeFrom(1);
  await cardSays('Load A2 first.');

  // The bracket is 2 mm high and gets 10 layers. At 4 mm, further down, it gets 20, which shows
  // that the new shape was sliced.
  await cardSays('Layers\\n10');
  // The job outlives the window, with all that was said of it.
  await app.inPage(`{
    window.isOld = true;
    location.reload();
  }`);
  // The mark on the window is lost with the reload, so the old page can't meet this condition
  // before it goes.
  await app.until(`!window.isOld && document.querySelector('.window .export')`);
  await app.press('[role=menu]', 'Machines');
  await cardSays('Load A2 first.');
  await cardSays('thinner than');
  await app.press('#machines .job', 'Look through it');
  await app.until(`document.querySelector('main.program .legend')`);
  const copy = join(project, 'bracket.js');
  // A string pattern replaces the first match alone: the bracket grows from 2 to 4 mm and the wall
  // keeps its size.
  writeFileSync(copy, bracket.replace('20, 2]', '20, 4]'));
  await cardSays('The model has changed since.');
  await app.press('#machines .job', 'Slice it as it is now');
  await cardSays('Layers\\n20');
  // Slicing again replaces the waiting job and adds none beside it.
  await app.until(`document.querySelectorAll('#machines .job').length === 1`);
  // The spool that was chosen before holds for the new program too.
  await cardSays('Load A2 first.');
  const colorize = `require('@jscad/modeling').colors.colorize`;
  // The first "[" opens the list that main returns and "] };" ends it, so both parts are wrapped
  // in one call that colours them white. The height is back at 2 mm.
  writeFileSync(copy, bracket.replace('[', `${colorize}([1, 1, 1], [`).replace('] };', ']) };'));
  await app.press('#machines .job', 'Slice it as it is now');
  await cardSays('Load A1 first.'); // the white one

  writeFileSync(join(project, 'other.js'), bracket);
  await app.press('[role=tree]', 'other.js'); // the print still is of the first one
  await app.until(`document.querySelector('.viewer')?.innerText.includes('× 2 mm')`);
  await app.press('[role=menu]', 'Machines');
  // Takes the colour away again while the other file is shown, so the card has to notice a change
  // in a model that isn't in the picture.
  writeFileSync(copy, bracket);
  await cardSays('The model has changed since.');

  await app.press('#machines .job', 'Load filament');
  await app.click('#machines .job .confirmation input');
  await takeFrom(1);
  await cardSays('Load A2 first.');
  await takeFrom(0);
  // Another spool changes nothing on the plate, so nobody has to look there again.
  await app.press('#machines .job', 'Start on Simulated A1 mini');
  await cardSays('bracket.gcode.3mf: Done');

  // Compares for equality, so it waits for jobs to go as well as to come.
  const untilWaiting = (count: number) =>
    app.until(`document.querySelectorAll('#machines .job').length === ${count}`);
  await app.press('[role=menu]', 'Arrange the panels as at first');
  // The panel has to be gone first, or finding it after the click would prove nothing.
  await app.until(`!document.querySelector('#machines')`);
  // The machines come at once, and not when the person types a value again.
  const isStillSlicing = await app.inPage(`(async () => {
    const isSlicing = () => document.querySelector('.viewer .status').textContent.includes('Slicing');
    document.querySelector('.viewer .print').click();
    do await new Promise(requestAnimationFrame);
    while (isSlicing() && !document.querySelector('#machines'));
    return isSlicing();
  })()`);
  // The loop ends when the panel appears or slicing stops. True means that the panel was there
  // while slicing still went on.
  expect(isStillSlicing).toBe(true);
  await untilWaiting(1);
  await app.until(`document.querySelector('.viewer .status').textContent === ''`); // or the card would open once more
  // Pressing the heading closes the card, which takes its waiting job out of sight without ending
  // it.
  await app.press('#machines h2', 'Simulated A1 mini');
  await untilWaiting(0);
  await app.press('.viewer', 'Print on Simulated A1 mini'); // which opens the card again
  // The job that waited in the closed card and the new one.
  await untilWaiting(2);
  await app.press('#machines .job', 'Withdraw');
  await untilWaiting(1);
  await app.press('[role=menu]', 'Close this project');
  await app.press('.start', 'Start with this example');
  await app.until(`document.querySelector('.window .export')`);
  await app.press('[role=menu]', 'Machines');
  await cardSays('This print is of another project.'); // nobody tells there whether its model changes
  await app.press('#machines .job', 'Withdraw');
  await app.press('#machines .jobs', 'Earlier programs');
  // Five programs were made: the first print was sliced three times, and two more prints were
  // withdrawn.
  await app.until(`document.querySelectorAll('#machines .jobs > ul > li').length === 5`);
});

/** A blue token with a black mark. */
const token = `
  const { cuboid } = require('@jscad/modeling').primitives;
  const { colorize } = require('@jscad/modeling').colors;
  module.exports = { main: () => [
    colorize([0, 0, 1], cuboid({ size: [30, 20, 4], center: [0, 0, 2] })),
    colorize([0, 0, 0], cuboid({ size: [10, 10, 1], center: [0, 0, 4.5] })),
  ] };`;

// Covers what the first test leaves out: two colours matched to spools, a print from a named group
// of values, and the question before a running print is cancelled.
test('black is printed from the black spool, and a print ends once the person is sure', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const { binDir } = installStandIn(join(home, 'bambu-studio'));
  const model = join(home, 'token.js');
  writeFileSync(model, token);
  // The folder comes first in PATH, so what is installed there is found before another program of
  // the same name.
  const env = { QIV_SECRETS: 'file', PATH: `${binDir}:${process.env['PATH']}` };
  const app = await startApp(home, { args: [model], env });
  onTestFinished(app.quit);
  await app.until(`document.querySelector('.window .export')`);
  const values = join(home, 'Documents/token/.qiv/parameters');
  mkdirSync(values, { recursive: true });
  // Neither group holds values, so a switch between them alters nothing but which one is active.
  // That alone has to make the print outdated below.
  const groups = { default: { values: {} }, 'Left half': { values: {} } };
  const choose = (activeGroup: string) =>
    writeFileSync(join(values, 'token.js.json'), JSON.stringify({ activeGroup, groups }));
  choose('Left half');
  await app.until(`document.querySelector('#parameters .group select')?.value === 'Left half'`);
  await addPrinter(app, 'Simulated X1C');

  await app.press('.viewer', 'Print on Simulated X1C');
  await app.until(`document.querySelector('#machines .filament')`);
  const title = `document.querySelector('#machines .job h3').textContent`;
  // The group "Left half" goes into the name before the ending.
  expect(await app.inPage(title)).toBe('token-left-half.gcode.3mf');
  const spools =
    await app.inPage(`[...document.querySelectorAll('#machines .filament')].map((one) =>
    [one.querySelector('.color').style.background, one.querySelector('select').value])`);
  expect(spools).toEqual([
    ['rgb(0, 0, 255)', '0'], // the white one is left
    ['rgb(0, 0, 0)', '1'],
  ]);
  choose('default'); // the print still is of the left half
  // These are the words for changed values; a changed file would be told as "The model has
  // changed".
  await app.until(
    `document.querySelector('#machines .job').innerText.includes('The model’s values have changed')`,
  );

  await app.click('#machines .job .confirmation input');
  await app.press('#machines .job', 'Start on Simulated X1C');
  await app.press('#machines .controls', 'Cancel the print');
  // The first answer has to leave the print running, which the next step checks before it is
  // really ended.
  await app.press('dialog', 'Keep the print');
  await app.until(`document.querySelector('#machines .job')?.innerText.includes('Runs')`);
  expect(await app.inPage(`document.querySelector('#machines .job dl') === null`)).toBe(true);
  await app.press('#machines .controls', 'Cancel the print');
  await app.press('dialog', 'End the print');
  await app.until(`document.querySelector('#machines .jobs')?.innerText.includes('Cancelled')`);
});

/**
 * Finds a simulated printer by its name and adds it through the panel, which stays open
 * afterwards. The app may still be starting when this is called.
 */
async function addPrinter(app: DrivenApp, name: string): Promise<void> {
  await app.until(`document.querySelector('.window .export')`); // what opens by itself is there
  await app.press('[role=menu]', 'Machines');
  await app.press('#machines', 'Find machines');
  // Runs again until a match is listed, and clicks in the same pass that finds it. The last
  // expression is the result that is waited for.
  await app.until(`{
    const found = [...document.querySelectorAll('#machines li')]
      .find((one) => one.textContent.includes('${name}'));
    found?.querySelector('button').click();
    found !== undefined;
  }`);
  // The form appears some time after the click. Until then the field is null and the wait goes on.
  await app.until(`{
    const speed = document.querySelector('#machines form [name=speed]');
    if (speed) speed.value = 1000;
    speed !== null;
  }`);
  await app.press('#machines form', 'Add');
}
