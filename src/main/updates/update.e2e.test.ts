/*
 * Installs release 1.0.0 as an image, starts it against a local release server that also offers
 * 1.1.0, and clicks through the update until the restarted program reports the new version. Both
 * releases are packed from these sources and differ in version, commit and marker. The steps lean
 * on files in the home folder: the port file shows that another browser has started and leads to
 * its page, and the pid file names the process to end.
 */
import assert from 'node:assert/strict';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { onTestFinished, test } from 'vitest';
import { connectToPage, createHomeFolder, startApp } from '../fixtures/driven-app.ts';
import { programFolder } from '../../version.ts';
import { installImage, markerOf, serveReleases } from './fixtures/release-server.ts';

test.runIf(process.platform === 'linux')('the application becomes the next release', async () => {
  const home = realpathSync(createHomeFolder());
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const server = await serveReleases(join(home, 'server'));
  onTestFinished(server.close);
  // The server's origin is written into the packed record, so the server has to run before the
  // first release is packed.
  const pack = (version: string) =>
    server.publish(
      version,
      {},
      { program: packProgram(join(home, version), version, server.origin) },
    );
  const image = installImage(join(home, 'apps'), pack('1.0.0'));
  const newRelease = pack('1.1.0');

  // The release knows its server by itself, and takes no overrides that are meant for developers.
  const env = { QIV_SHELL_DEBUG: '1', ...server.trust };
  // Vitest runs these handlers last to first: the program ends, then the server closes, then the
  // home folder goes.
  onTestFinished(() => endProgram(join(home, 'pid'))); // the next release has another one than the first
  const app = await startApp(home, { image, env, folder: home });
  await app.until(`document.querySelector('#update-state')?.textContent === 'Update ready'`);
  await app.click('#open-folder');
  // The value of the block's last line decides. While no dialog exists it is undefined, not false,
  // so the wait goes on until one was found and closed.
  await app.until(`{
    const { shadowRoot } = document.documentElement.lastElementChild;
    const dialog = shadowRoot?.querySelector('dialog:has([aria-label=Folder])');
    dialog?.close();
    dialog?.open === false;
  }`);
  const portFile = join(home, 'data', 'browser', 'DevToolsActivePort');
  // Read before the click, because the restarted browser writes its own port here and the change
  // is what shows the restart.
  const port = readFileSync(portFile, 'utf8');
  await app.click('#update-state');
  void app.click('.update [role=menuitem]').catch(() => {}); // the page may end first

  await eventually(() => assert.notEqual(readFileSync(portFile, 'utf8'), port));
  const inPage = await connectToPage(portFile);
  assert.ok(readFileSync(image).equals(newRelease));
  await eventually(async () => {
    const { phase, message } = (await inPage('qivPage.controlUpdates()')) as Record<string, string>;
    assert.deepEqual([phase, message], ['current', 'Qiv 1.1.0 is up to date.']);
  });
  assert.ok(!existsSync(join(home, '.cache', 'qiv-updater'))); // it takes as much room as the image
});

/** The application as a release: its own program, record and marker, with the packages of these sources. */
function packProgram(folder: string, version: string, updateOrigin: string): string {
  mkdirSync(folder);
  // Copied, not linked: Node resolves a link to its real path, so version.ts would then read the
  // package.json of these sources and report their version.
  cpSync(join(programFolder, 'src'), join(folder, 'src'), { recursive: true });
  for (const name of ['client', 'docs', 'libs', 'node_modules', 'packages', 'tsconfig.json']) {
    symlinkSync(join(programFolder, name), join(folder, name));
  }
  const record = JSON.parse(readFileSync(join(programFolder, 'package.json'), 'utf8')) as object;
  const qivDesktop = { channel: 'production', sourceCommit: `commit-${version}`, updateOrigin };
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ ...record, version, qivDesktop }));
  writeFileSync(join(folder, 'desktop-installation.json'), JSON.stringify(markerOf(version)));
  return join(folder, 'src', 'main', 'entry.ts');
}

async function endProgram(pidFile: string): Promise<void> {
  const pid = Number(readFileSync(pidFile, 'utf8'));
  if (existsSync(`/proc/${pid}`)) process.kill(pid, 'SIGTERM');
  await eventually(() => assert.ok(!existsSync(`/proc/${pid}`)));
}
