/*
 * Opens a link to a running application in each browser at hand, adds a simulated machine, prints
 * a plate on it and then stops the application to see the page say so. Both helpers poll, so a
 * step begins once the page offers what it needs.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { ownBrowsers } from './fixtures/own-browser.ts';
import { startWithLink } from './fixtures/start-with-link.ts';

const plate = `
  const { cuboid } = require('@jscad/modeling').primitives;
  module.exports = { main: () => cuboid({ size: [30, 20, 2] }) };`;

test.for(Object.entries(ownBrowsers))(
  'a model is shown and printed in %s, which tells when Qiv can’t be reached',
  async ([name, start], { skip }) => {
    // A browser that isn't installed skips its test and doesn't fail it.
    if (!start) return skip('npm run test:browsers brings this browser');
    const home = mkdtempSync(join(tmpdir(), 'qiv-own-'));
    writeFileSync(join(home, 'plate.js'), plate);
    const { app, link } = await startWithLink(home, join(home, 'plate.js'), {
      hasDisplay: name === 'Firefox', // so one page dials Qiv's processes itself, and the other as through a tunnel
    });
    // The process may still be writing when it is killed, so the removal is retried.
    onTestFinished(async () => {
      app.kill('SIGKILL');
      await eventually(() => rmSync(home, { recursive: true, force: true }));
    });
    const browser = await start();
    onTestFinished(browser.quit);
    await browser.open(link);
    // An expression that throws, say because an element is missing, yields its message. That isn't
    // true, so the polling goes on.
    const until = (expression: string) =>
      expect.poll(() => browser.inPage(expression).catch(String)).toBe(true);
    // Finding and clicking happen in one evaluation. An aria-label counts before the text, and the
    // beginning of either is enough.
    const press = (place: string, words: string) =>
      until(`(() => {
        const buttons = [...document.querySelectorAll('${place} button:enabled')];
        const button = buttons.find((one) => (one.ariaLabel ?? one.textContent).startsWith('${words}'));
        button?.click();
        return button !== undefined;
      })()`);

    await until(`/3D view of/.test(document.querySelector('.view')?.ariaLabel)`);
    await press('[role=menu]', 'Machines');
    await press('#machines', 'Find machines');
    await press('#machines', 'Add Simulated X1C …');
    await press('#machines form', 'Add');
    await press('.viewer', 'Print on Simulated X1C');
    await until(`/Layers/.test(document.querySelector('#machines .jobs')?.textContent)`);

    app.kill('SIGTERM');
    // The notice is looked for in the shadow roots of the document element's direct children.
    await until(`[...document.documentElement.children].some((one) =>
      one.shadowRoot?.textContent.includes('Qiv can’t be reached'))`);
  },
);
