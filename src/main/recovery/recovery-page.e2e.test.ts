import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { openShell } from '@zorlen/desktop-shell';
import { test } from 'vitest';
import { connectToPage, createHomeFolder } from '../fixtures/driven-app.ts';
import { registerAppProtocol } from '../interface/app-protocol.ts';
import { buildInterface } from '../interface/build-interface.ts';
import { contentSecurityPolicy } from '../interface/content-security-policy.ts';
import type { RecoveryUpdates } from './recovery-updates.ts';
import { createRecoveryWindow } from './recovery-window.ts';

const updates: RecoveryUpdates = {
  state: () => ({ status: 'Qiv 1.1.0 is ready.', canCheck: true, canInstall: true }),
  check: () => Promise.reject(new Error('Nobody answers.')),
  install: async () => {},
  cancelAutoInstall() {},
};

test('the recovery page asks for resets, tells what failed and reaches nothing', async () => {
  const home = createHomeFolder();
  const dataFolder = join(home, 'data');
  const browserProgram = join(home, 'browser.sh');
  const shell = openShell({ dataFolder, browserProgram, headless: true });
  const { clientRoot, recoveryPreload } = await buildInterface(join(dataFolder, 'interface'));
  await registerAppProtocol({
    shell,
    clientRoot,
    contentSecurityPolicy: contentSecurityPolicy([]),
  });
  const recovery = createRecoveryWindow({
    shell,
    log: { filePath: join(home, 'qiv.log') },
    userData: dataFolder,
    preload: recoveryPreload,
    updates,
    // The message of this error has to come through the shell to the page, where `#status` shows
    // it.
    copyDiagnostics: () => Promise.reject(new Error('The log can’t be read.')),
    // False means that the application stays, which the window turns into the error "Qiv stayed
    // open."
    restartInSafeMode: async () => false,
    restartNormally: async () => false,
  });
  await recovery.open('menu');
  // Chromium writes the port it listens on to this file, so it is looked up only after a window is
  // open.
  const portFile = join(dataFolder, 'browser', 'DevToolsActivePort');
  const inPage = await connectToPage(portFile, /recovery/);
  // Asks again until the text fits, because the page changes some time after a click or a posted
  // state.
  const says = (selector: string, text: string) =>
    eventually(async () => {
      const shown = await inPage(`document.querySelector('${selector}').textContent`);
      assert.equal(shown, text);
    });
  const click = (selector: string) => inPage(`document.querySelector('${selector}').click()`);

  await says('#update', 'Qiv 1.1.0 is ready.');
  await says('#heading', 'Troubleshooting');
  // The window is open already, so only the trigger changes. The state posted to the page is no
  // longer from the menu, and the heading follows.
  await recovery.open('renderer-deaths');
  await says('#heading', 'Qiv isn’t starting as it should');
  await click('[data-store=caches]');
  // The click only notes the request in the data folder; the caches stay where they are while this
  // process runs.
  await says('#resets', 'Moved aside at the next start: GPU and code caches.');
  await click('[data-action=copy-diagnostics]');
  await says('#status', 'The log can’t be read.');
  await click('[data-mode=safe]');
  await says('#status', 'Qiv stayed open.');
  // The path is on the page's own origin, so even a file next to it is out of its reach.
  await assert.rejects(inPage(`fetch('/index.html')`) as Promise<unknown>, /Failed to fetch/);

  await shell.close();
  await eventually(() => rmSync(home, { recursive: true })); // the browser's processes end after it
});
