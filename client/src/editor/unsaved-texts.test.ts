/*
 * Checks which texts a page still offers when the application behind it is gone. The first test
 * drives a real browser, kills the application and follows a typed text from the page back to the
 * disk. The second runs UnsavedTexts on a map instead of a database and on a set of held locks,
 * where several instances play pages that follow each other. The mocked database exists only in
 * the test's own process, so the browser of the first test uses its real storage.
 */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import type { UnsavedFile } from '@zorlen/page-channels';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createHomeFolder, debugPage } from '../../../src/main/fixtures/driven-app.ts';
import { startWithLink } from '../../../src/main/fixtures/start-with-link.ts';
import { Scope } from '../scope.ts';
import { UnsavedTexts } from './unsaved-texts.ts';

/**
 * Vitest moves `vi.mock` above the imports, so the map its factory uses has to be hoisted as well.
 */
const stored = vi.hoisted(() => new Map<string, unknown>());

vi.mock('../database.ts', () => {
  const store = {
    getAll: () => Array.from(stored.values()),
    put(copy: Record<'root' | 'path' | 'owner', string>) {
      // The error lands in the `catch` of `keep`, so such a copy is known to the page but doesn't
      // count as stored.
      if (copy.root === '/full disk') throw new Error('The quota is exceeded.');
      stored.set(`${copy.root},${copy.path},${copy.owner}`, copy);
    },
    // `String` joins the parts of the key with commas, just as `put` writes them.
    delete: (key: readonly string[]) => void stored.delete(String(key)),
  };
  return {
    openDatabase: async () => ({ transaction: () => ({ objectStore: () => store }) }),
    settled: async (result: unknown) => result,
  };
});

test('a tab of the person’s own browser offers what it couldn’t save once the application has ended', async () => {
  const home = createHomeFolder();
  const model = join(home, 'plate.scad');
  writeFileSync(model, 'cube([30, 20, 2]);\r\n');
  const { app, link } = await startWithLink(home, model);
  // A negative number signals the whole process group, so the processes that the application has
  // started in it are hit, too.
  const signalAll = (signal: NodeJS.Signals) => process.kill(-app.pid!, signal);
  const profile = join(home, 'own browser');
  const options = [
    '--headless=new',
    '--no-sandbox',
    '--enable-unsafe-swiftshader',
    '--no-first-run',
  ];
  const browser = spawn(
    join(home, 'browser.sh'),
    [`--user-data-dir=${profile}`, ...options, link],
    { stdio: 'ignore' },
  );
  onTestFinished(async () => {
    // Once a signal has ended the application, its group may be gone, and `process.kill` would
    // throw.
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
  // A stopped process can't save what is typed next, yet its connections stay open until it is
  // killed.
  signalAll('SIGSTOP');
  await debug('Input.insertText', { text: '// At last\n' });
  signalAll('SIGKILL');
  // The button is in a shadow root, which `document.querySelector` doesn't look into.
  const offer = `Array.from(document.documentElement.children, (one) =>
    one.shadowRoot?.querySelector('[title$="/plate.scad"]')).find(Boolean)`;
  await until(`${offer}?.textContent === 'Save plate.scad'`);
  await debug('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: home });
  // With the old file gone, its existence proves that the download has written it.
  rmSync(model);
  await inPage(`${offer}.click()`);
  await eventually(() => expect(existsSync(model)).toBe(true));
  // The typed `\n` has become `\r\n`, since the file's own form of line break is kept beside the
  // text.
  expect(readFileSync(model, 'utf8')).toBe('// At last\r\ncube([30, 20, 2]);\r\n');
  // Saving has to remove the stored copy as well, or it would be offered again.
  await until(`new Promise((resolve) => {
    indexedDB.open('qiv.unsaved').onsuccess = ({ target: { result: database } }) => {
      database.transaction('copies').objectStore('copies').count().onsuccess = ({ target }) => {
        database.close();
        resolve(target.result === 0);
      };
    };
  })`);
});

test('once the application has ended, a page offers no text that was saved after its project was opened again', async () => {
  let listUnsaved: () => Promise<UnsavedFile[]> = async () => [];
  const held = new Set<string>();
  const locks = {
    async request<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
      held.add(name);
      try {
        // The lock is held until the work's promise settles; without `await`, `finally` would drop
        // it at once.
        return await work();
      } finally {
        held.delete(name);
      }
    },
    query: async () => ({ held: Array.from(held, (name) => ({ name })) }),
  };
  vi.stubGlobal('navigator', { locks });
  // Each instance replaces the listener, so the last one answers, but it lists the copies of the
  // whole module.
  vi.stubGlobal('qivPage', { onLost: (list: typeof listUnsaved) => (listUnsaved = list) });
  onTestFinished(() => void vi.unstubAllGlobals());

  // Closing the scope releases the owner's lock, which makes this instance look like a page that
  // has ended.
  const leave = async (root: string) => {
    const scope = new Scope();
    const texts = new UnsavedTexts(root, scope);
    await texts.paths(); // it has its lock
    await texts.keep('plate.scad', { text: 'cube(1);', base: undefined });
    scope.close();
  };
  await leave('/full disk');
  await leave('/project');
  const again = new UnsavedTexts('/project', new Scope());
  expect(await again.takeLeft('plate.scad')).toMatchObject({ text: 'cube(1);' });
  await again.keep('plate.scad', undefined);

  // The copy of `/project` was stored and its owner is gone, so it is dropped from the list. The
  // one of `/full disk` never got into the storage, so nobody can have taken it over. Listing has
  // to come last, since `keep` does nothing afterwards.
  const offered = await listUnsaved();
  expect(offered.map(({ path }) => path)).toEqual(['/full disk/plate.scad']);
});
