/*
 * Drives the app through its page against a bench that plays the machine on a UDP port. One long
 * test follows a machine from being found to being stopped, and each part relies on what the
 * previous one left: the homed axes, the checked programs, the running job. Waiting is done by
 * asking the page until a condition holds, not by pausing. At the end the commands that reached
 * the bench are compared, which also shows what was not sent.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { Bench, freeUdpPort } from '../../../packages/machine-host/src/fixtures/bench.ts';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

/**
 * Handed to Node with --import, so that it is loaded before the app's own code.
 */
const joinBench = fileURLToPath(
  new URL('../../../packages/machine-host/src/fixtures/join-bench.ts', import.meta.url),
);

test('a machine is added, homed, runs a program, is jogged while a button is pressed, and stopped from another page', async () => {
  const home = createHomeFolder();
  // Vitest runs these in reverse order: the app quits, then the bench stops, and the folder goes
  // last. Deleting is tried repeatedly, as files may still be in use for a moment.
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(join(folder, 'out'), { recursive: true });
  writeFileSync(join(folder, 'out', 'part.gcode'), 'G1 X1\n'.repeat(10));
  // Chosen beforehand, because the bench and the app must both be given the same port.
  const port = await freeUdpPort();
  const bench = new Bench();
  onTestFinished(() => bench.stop());
  await bench.start(port);
  const app = await startApp(home, {
    folder,
    args: ['qiv://machines'], // such a link opens the panel
    env: {
      NODE_OPTIONS: `--import=${joinBench}`,
      QIV_BENCH_PORT: String(port),
      QIV_SECRETS: 'file',
    },
  });
  onTestFinished(app.quit);
  /** Clicks what bears the words, once it is there and can be used. */
  const choose = (words: string, selector: string) =>
    app.until(`{
      const named = [...document.querySelectorAll(${JSON.stringify(selector)})]
        .find((one) => one.textContent.trim() === ${JSON.stringify(words)} && !one.disabled);
      named?.click();
      named !== undefined;
    }`);
  const machineIs = (state: string) =>
    app.until(`document.querySelector('#machines .machine')?.dataset.state === '${state}'`);

  await app.click('#open-folder');
  await choose('Find machines', '#machines button');
  await choose('Add …', '#machines button');
  // Setting a value from a script fires no event, so the form learns of it through the input event
  // sent by hand. The last expression is what until waits for.
  await app.until(`{
    const field = document.querySelector('#machines [type=password]');
    if (field) field.value = '12345678';
    field?.dispatchEvent(new Event('input', { bubbles: true }));
    field !== null;
  }`);
  await choose('Add', '#machines form button');
  await machineIs('ready');

  await app.click('#machines .attended input');
  // The first click of this double click met a control that has made way for this one.
  await app.until(`{
    const home = [...document.querySelectorAll('#machines .controls button')]
      .find((one) => one.textContent.trim() === 'Home' && !one.disabled);
    home?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 }));
    home !== undefined;
  }`);
  // This click does the homing. The list at the end has "home" once, so the click with detail 2
  // before it must have sent nothing.
  await choose('Home', '#machines button');
  // Awaited first, because a line without any position would lack "not homed" too, and the next
  // check would pass too early.
  await app.until(`document.querySelector('#machines .jog').textContent.includes('mm from G54')`);
  await app.until(`!document.querySelector('#machines .jog').textContent.includes('not homed')`);

  bench.faults = { lidOpen: true };
  await app.until(`document.querySelector('#machines .machine').textContent.includes('Not safe')`);
  await choose('Run a program …', '#machines button');
  await choose('Check', '#machines form button');
  // The page gets the escaped \n as a line break, which innerText puts between a label and its
  // value.
  await app.until(`document.querySelector('#machines .jobs').innerText.includes('Lines\\n10')`);
  // Another program exports it anew.
  writeFileSync(join(folder, 'out', 'part.gcode'), 'G1 X1\n'.repeat(12));
  await choose('Check again', '#machines .job button');
  await app.until(`document.querySelector('#machines .jobs').innerText.includes('Lines\\n12')`);
  // Checking again replaces the job instead of adding a second one.
  await app.until(`document.querySelectorAll('#machines .job').length === 1`);
  bench.faults = {};
  await app.until(`!document.querySelector('#machines .machine').textContent.includes('Not safe')`);
  await choose('Check again', '#machines .job button');
  await choose('Look through it', '#machines .job button');
  await choose('Run a program …', '#machines button');
  await choose('Check', '#machines form button');
  const confirmations = `[...document.querySelectorAll('#machines .confirmation input')]`;
  // Two jobs wait now, each with a box of its own.
  await app.until(`${confirmations}.length === 2`);
  await app.inPage(`for (const one of ${confirmations}) one.click()`);
  // Both jobs offer this button; choose takes the first in the page.
  await choose('Start on Bench machine', '#machines button');
  await app.until(
    `document.querySelector('#machines .jobs').textContent.includes('part.gcode: Done')`,
  );
  // The second program would meet what the first one has left there.
  await app.until(`${confirmations}.map(({ checked }) => checked).join() === 'false'`);
  await choose('Withdraw', '#machines .job button');

  await choose('Camera', '#machines button');
  // A width shows that the picture was really decoded, not just that the element exists.
  await app.until(`document.querySelector('#machines img')?.naturalWidth === 64`);

  await app.inPage(`{
    const button = document.querySelector('#machines .axis button');
    button.setPointerCapture = () => undefined; // no real pointer is down
    button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  }`);
  await machineIs('active');
  // No pointer up is ever sent here, so the "release" in the list comes from this alone.
  await app.inPage(`dispatchEvent(new Event('blur'))`); // the person looks at another window
  await machineIs('ready');

  writeFileSync(join(folder, 'out', 'part.gcode'), 'G1 X1\n'.repeat(100_000)); // takes hours
  // Written after the other, so it is the latest. That the start page later names part.gcode shows
  // that the chosen one was run.
  writeFileSync(join(folder, 'out', 'cut-off.gcode'), 'G1 X1\n');
  await choose('Run a program …', '#machines button');
  await choose('Check', '#machines form button'); // of the program that is seen, not of the latest
  await app.click('#machines .confirmation input');
  await choose('Start on Bench machine', '#machines button');
  await app.until(`document.querySelector('.window .working-machines .stop')`);
  // The program goes on without its project, and the start page must still offer to stop it.
  await choose('Close this project', '[role=menuitem]');
  const point = (event: string, pointerType: string) =>
    app.inPage(
      `document.querySelector('.working-machines')
        .dispatchEvent(new PointerEvent('${event}', { pointerType: '${pointerType}' }))`,
    );
  await point('pointerenter', 'touch');
  await point('pointerleave', 'touch'); // as with each tap
  await app.until(
    `document.querySelector('.start .working-machines').textContent.includes('part.gcode')`,
  );
  await app.click('.start .working-machines .stop');
  // No other button comes under the pointer, which may press once more.
  await app.until(`document.querySelector('.working-machines li')?.dataset.state === 'ready'`);
  // The stopped machine stays listed until a mouse leaves; the touch before had no such effect.
  await point('pointerleave', 'mouse');
  await app.until(`!document.querySelector('.working-machines')`);
  // Each start is a "store" and a "run". The checks, the withdrawn job and the picture add
  // nothing.
  await expect
    .poll(() => bench.commands)
    .toEqual(['home', 'store', 'run', 'jog', 'release', 'store', 'run', 'stop']);
});
