import { spawnSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from './fixtures/driven-app.ts';

const home = createHomeFolder();
afterAll(() => rmSync(home, { recursive: true, maxRetries: 5 }));

test('a model is built and shown, and again after its kernel host was killed', async () => {
  const app = await startApp(home);
  onTestFinished(app.quit);
  const killHosts = () =>
    spawnSync('pkill', ['-9', '-P', String(app.pid), '-f', 'qiv-runtime-host']);
  const partsShown = `document.querySelector('#view')?.ariaLabel`; // the geometry names them
  const status = `document.querySelector('#status').textContent`;
  await app.until(`${partsShown}?.endsWith('Bracket, Screw 1, Screw 2, Screw 3, Screw 4')`);

  await app.inPage(`document.querySelector('#parameters [type=checkbox]').click()`);
  await app.until(`${partsShown}.endsWith(' Bracket')`);
  killHosts();
  await app.until(`${status}.includes('built again')`);
  expect(await app.inPage(partsShown)).toMatch(/ Bracket$/);

  // A model that ends every host before it is seen must not start them for ever.
  while (!(await app.inPage(`${status}.includes("can't be built")`))) killHosts();
  await app.inPage(`document.querySelector('#status button').click()`);
  await app.until(`${status}.includes('built again')`);
}, 60_000); // many processes start, perhaps on a busy machine
