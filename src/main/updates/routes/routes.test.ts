/*
 * Exercises the update routes against real local HTTP servers and temporary folders instead of
 * mocks. The APT tests build a small tree of releases with a `current` link, and move that link
 * between calls to play the package manager. Each test or hook removes the folders and servers it
 * made.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, onTestFinished, test } from 'vitest';
import { linuxInstallation } from '../identity/artifacts.ts';
import type { DesktopInstallation } from '../identity/installation.ts';
import { createAptBackend } from './apt-route.ts';
import { fetchUpdateDescriptor } from './descriptor-source.ts';
import { isManagedAppImage } from './managed-image.ts';
import { ReleaseDownload } from './release-download.ts';
import { appImageRelaunchEnvironment } from './relaunch.ts';

// Mount entries are matched as whole folders, so `.mount_Qiv12` survives although it begins with
// the text of `.mount_Qiv1`. `LD_LIBRARY_PATH` has no entries left and is dropped altogether,
// while `NOTE` keeps its value because it isn't a known search path.
test('the next image gets the environment from before this one', () => {
  const environment = {
    APPDIR: '/tmp/.mount_Qiv1',
    APPIMAGE: '/home/ada/Qiv.AppImage',
    PATH: '/tmp/.mount_Qiv1/usr/bin:/tmp/.mount_Qiv12/bin:/usr/bin:/tmp/.mount_Qiv1',
    LD_LIBRARY_PATH: '/tmp/.mount_Qiv1/usr/lib',
    NOTE: '/tmp/.mount_Qiv1',
  };
  assert.deepEqual(appImageRelaunchEnvironment(environment), {
    PATH: '/tmp/.mount_Qiv12/bin:/usr/bin',
    NOTE: '/tmp/.mount_Qiv1',
  });
});

// The quotes that JSON adds count as well: 32,766 letters make 32,768 bytes, exactly the limit,
// and one letter more goes over it.
test('descriptors are small, and come from where they are asked for', async () => {
  const answers: Record<string, string> = {
    '/whole': JSON.stringify('x'.repeat(32_766)),
    '/long': JSON.stringify('x'.repeat(32_767)),
  };
  const server = createServer((request, response) => {
    const answer = answers[request.url!];
    // Unknown paths redirect to a valid document, so `/moved` would succeed if redirects were
    // followed.
    if (answer === undefined) response.writeHead(302, { location: '/whole' }).end();
    else response.end(answer);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Open keep-alive connections would otherwise delay the server's closing.
  onTestFinished(() => void server.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  assert.equal(String(await fetchUpdateDescriptor(`${origin}/whole`)).length, 32_766);
  await assert.rejects(fetchUpdateDescriptor(`${origin}/long`), /metadata limit/);
  await assert.rejects(fetchUpdateDescriptor(`${origin}/moved`), /redirect was refused/);
});

// The Windows route is used because its descriptors aren't checked for a signature in `check`, so
// the test needs no keys.
test('a release that is ready stays when its maker withdraws it', async () => {
  const file = Buffer.from('the next release');
  const describeRelease = (version: string) => ({
    keyId: '',
    tag: `desktop@${version}`,
    version,
    sourceCommit: 'abc',
    channel: 'production',
    route: 'windows-nsis',
    arch: 'x64',
    path: `releases/desktop%40${version}/Qiv-win32-x64.exe`,
    sha512: createHash('sha512').update(file).digest('base64'),
    size: file.length,
    issuedAt: '2026-01-01T00:00:00Z',
  });
  // Read anew for each request, so assigning it changes what the maker publishes.
  let latest = '1.1.0';
  const server = createServer((request, response) => {
    const isFile = request.url!.endsWith('.exe');
    response.end(isFile ? file : JSON.stringify(describeRelease(latest)));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const folder = mkdtempSync(join(tmpdir(), 'qiv-release-'));
  onTestFinished(() => {
    server.close().closeAllConnections();
    rmSync(folder, { recursive: true });
  });
  const release = new ReleaseDownload({
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    folder,
    installation: {
      channel: 'production',
      version: '1.0.0',
      arch: 'x64',
      tag: 'desktop@1.0.0',
      route: 'windows-nsis',
      cache: 'qiv-updater',
      trust: 'signed',
      keys: {},
      sourceCommit: 'abc',
    },
  });
  assert.equal((await release.check())?.version, '1.1.0');
  await release.download(() => {});
  // The maker now describes the running version as the latest. `check` offers nothing, but it must
  // not clear the folder, since a download is already staged.
  latest = '1.0.0';
  assert.equal(await release.check(), undefined);
  // `staged` compares size and digest again, so this fails if the file was removed or altered.
  assert.ok(readFileSync((await release.staged()).file).equals(file));
});

describe.runIf(process.platform === 'linux')('releases that APT installs', () => {
  let root: string;
  beforeEach(() => {
    // The backend compares resolved paths with the root, so a temporary folder that is reached
    // through a link would fail each check.
    root = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-apt-')));
  });
  afterEach(() => rmSync(root, { recursive: true }));

  const marker = (version: string, changes = {}): DesktopInstallation => ({
    channel: 'production',
    version,
    arch: 'x64',
    tag: `desktop@${version}`,
    route: 'linux-apt',
    cache: 'qiv-updater',
    trust: 'apt',
    keys: {},
    sourceCommit: 'abc',
    ...changes,
  });
  // Stands in for an installation by the package manager. `changes` alter only the marker and not
  // the folder's name, which lets a test make the two disagree.
  const select = (version: string, changes = {}) => {
    const resources = join(root, 'releases', version, 'resources');
    mkdirSync(resources, { recursive: true });
    const text = JSON.stringify(marker(version, changes));
    writeFileSync(join(resources, 'desktop-installation.json'), text);
    // A link can't be created over an existing one; `force` covers the first call, when there is
    // none.
    rmSync(join(root, 'current'), { force: true });
    symlinkSync(join(root, 'releases', version), join(root, 'current'));
  };
  const start = () => {
    // Only the root is replaced, so the other parts of the layout are the real ones.
    const layout = { ...linuxInstallation('production'), root };
    return createAptBackend({ installation: marker('1.0.0'), layout });
  };

  // Selecting 1.0.0 offers nothing, as that version is running, and 1.1.0 is offered. After the
  // link moves to 1.2.0 both steps fail: `commit` still holds the folder of 1.1.0, and so does the
  // backend, because no new check has run.
  test('are offered once they are selected, and stay selected until the restart', async () => {
    const backend = start();
    select('1.0.0');
    assert.equal(await backend.check(), undefined);
    select('1.1.0');
    assert.deepEqual(await backend.check(), { version: '1.1.0', tag: 'desktop@1.1.0' });
    const prepared = await backend.prepare();
    await prepared.commit();
    select('1.2.0');
    await assert.rejects(prepared.commit(), /changed during save/);
    await assert.rejects(backend.prepare(), /check again/);
  });

  // The first marker differs from the running copy in `trust`. The second has the right kind but
  // says 1.2.0 in the folder of 1.1.0.
  test('have to be of the same kind, in a folder of their own', async () => {
    select('1.1.0', { trust: 'other' });
    await assert.rejects(start().check(), /immutable generation/);
    select('1.1.0', { version: '1.2.0', tag: 'desktop@1.2.0' });
    await assert.rejects(start().check(), /immutable generation/);
  });

  test('an image elsewhere isn’t theirs, and one that others may change is refused', () => {
    const layout = { root, executable: 'Qiv.AppImage' };
    assert.equal(isManagedAppImage('/home/ada/Qiv.AppImage', layout, '1.0.0'), false);
    const image = join(root, 'releases', '1.0.0', 'Qiv.AppImage');
    // The version in the path doesn't match the one asked for, which is refused before the disk is
    // read, so the image needn't exist yet.
    assert.throws(() => isManagedAppImage(image, layout, '1.1.0'), /canonical/);
    mkdirSync(join(root, 'releases', '1.0.0'), { recursive: true });
    writeFileSync(image, '');
    // Now the location is right, so the check gets as far as owners and modes.
    assert.throws(() => isManagedAppImage(image, layout, '1.0.0'), /root-owned/); // /tmp is everybody's
  });
});
