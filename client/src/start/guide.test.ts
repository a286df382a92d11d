/*
 * Opens the guide from the menu of the start page, follows one link to another page and one to a
 * heading, and checks that the heading has come into sight. In the end it checks which keys with
 * Ctrl are left to the browser while the guide has the focus.
 */
import { rmSync } from 'node:fs';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('the menu opens a guide that can be searched, and whose links lead to pages and headings', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const app = await startApp(home);
  onTestFinished(app.quit);
  // Can be asked before the page is drawn: without such a heading, `top` and `page?.top` are
  // undefined, their comparison is false, and `page.bottom` isn't reached.
  const isInSight = (words: string) => `{
    const headings = [...document.querySelectorAll('#guide :is(h3, h4)')];
    const heading = headings.find(({ textContent }) => textContent.startsWith('${words}'));
    const page = heading?.closest('.text').getBoundingClientRect();
    const { top, bottom } = heading?.getBoundingClientRect() ?? {};
    top >= page?.top && bottom <= page.bottom;
  }`;
  await app.click('.start [aria-label="More"]');
  await app.press('[role=menu]', 'Guide');
  await app.until(isInSight('Guide'));
  await app.click('#guide a[title="environment.md"]');
  await app.until(isInSight('Environment variables'));
  await app.click('#guide a[title^="guide.md#sign-in"]');
  await app.until(isInSight('Sign in'));
  // `dispatchEvent` returns false once a listener has prevented the default, so true means that
  // the browser would still act on the key.
  const reachesBrowser = (key: string, keyCode = 0) =>
    app.inPage(`document.activeElement.dispatchEvent(
      new KeyboardEvent('keydown', { key: '${key}', keyCode: ${keyCode}, ctrlKey: true, bubbles: true, cancelable: true }))`);
  expect(await reachesBrowser('f')).toBe(true);
  expect(await reachesBrowser('а', 70)).toBe(true); // the same key of a Russian keyboard
  expect(await reachesBrowser('s')).toBe(false);
});
