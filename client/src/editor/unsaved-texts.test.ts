import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, debugPage } from '../../../src/main/fixtures/driven-app.ts';

test('a tab of the person’s own browser offers what it couldn’t save once the application has ended', async () => {
  const home = createHomeFolder();
  const model = join(home, 'plate.scad');
  writeFileSync(model, 'cube([30, 20, 2]);\r\n');
  const entry = join(import.meta.dirname, '../../../src/main/entry.ts');
  const app = spawn(process.execPath, [entry, model], {
    env: {
      PATH: process.env['PATH'],
      HOME: home,
      TMPDIR: tmpdir(),
      QIV_USER_DATA: join(home, 'data'),
      QIV_SECRETS: 'file',
    },
    stdio: ['ignore', 'pipe', 'ignore'], // without a display, it prints a link
    detached: true, // its processes have a group of their own
  });
  const signalAll = (signal: NodeJS.Signals) => process.kill(-app.pid!, signal);
  const [line] = await once(createInterface(app.stdout), 'line');
  const profile = join(home, 'own browser');
  const options = [
    '--headless=new',
    '--no-sandbox',
    '--enable-unsafe-swiftshader',
    '--no-first-run',
  ];
  const browser = spawn(
    join(home, 'browser.sh'),
    [`--user-data-dir=${profile}`, ...options, /http\S+/.exec(line)![0]],
    { stdio: 'ignore' },
  );
  onTestFinished(async () => {
    if (app.signalCode === null) signalAll('SIGKILL');
    browser.kill();
    await eventually(() => rmSync(home, { recursive: true, force: true }));
  });
  const debug = await debugPage(join(profile, 'DevToolsActivePort'), /\.localhost/);
  const inPage = async (expression: string) => {
    const options = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
    const answer = await debug('Runtime.evaluate', options);
    return (answer as { readonly result: { readonly value?: unknown } }).result.value;
  };
  const until = (expression: string) => expect.poll(() => inPage(expression)).toBe(true);

  await until(`document.querySelector('.code .cm-content')?.textContent.startsWith('cube')`);
  await inPage(`document.querySelector('.code .cm-content').focus()`);
  signalAll('SIGSTOP');
  await debug('Input.insertText', { text: '// At last\n' });
  signalAll('SIGKILL');
  const offer = `Array.from(document.documentElement.children, (one) =>
    one.shadowRoot?.querySelector('[title$="/plate.scad"]')).find(Boolean)`;
  await until(`${offer}?.textContent === 'Save plate.scad'`);
  await debug('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: home });
  rmSync(model);
  await inPage(`${offer}.click()`);
  await eventually(() => expect(existsSync(model)).toBe(true));
  expect(readFileSync(model, 'utf8')).toBe('// At last\r\ncube([30, 20, 2]);\r\n');
  await until(`new Promise((resolve) => {
    indexedDB.open('qiv.unsaved').onsuccess = ({ target: { result: database } }) => {
      database.transaction('copies').objectStore('copies').count().onsuccess = ({ target }) => {
        database.close();
        resolve(target.result === 0);
      };
    };
  })`);
});
