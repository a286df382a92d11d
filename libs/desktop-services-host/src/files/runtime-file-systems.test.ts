import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { InternalAuthority } from '@zorlen/filesystem';
import { createFileSystemBridgeProxy } from '@zorlen/filesystem/client';
import { wrapMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test, vi } from 'vitest';
import { TrustedRoots } from '../admission/trusted-roots.ts';
import { createConnection } from '../fixtures/connection.ts';
import { RuntimeFileSystems } from './runtime-file-systems.ts';

test('lets go of a kernel host that ended while its root was looked up', async () => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-runtime-files-')));
  let isTrusted = false;
  const authority = new InternalAuthority({
    directory: join(folder, 'authority'),
    isTrustedRoot: () => isTrusted,
  });
  onTestFinished(async () => {
    await authority.close();
    await rm(folder, { recursive: true });
  });
  const gone = createConnection();
  const trustedRoots = new TrustedRoots();
  vi.spyOn(trustedRoots, 'isTrustedSettled').mockImplementation(async () => {
    const closed = new Promise<void>((resolve) => gone.hostEnd.on('close', resolve));
    gone.farEnd.close();
    await closed;
    return (isTrusted = true);
  });
  const posted = vi.spyOn(gone.hostEnd, 'postMessage');
  const systems = new RuntimeFileSystems({ authority, trustedRoots, log: () => undefined });
  await systems.serve(gone.hostEnd, folder);

  const { hostEnd, farEnd } = createConnection();
  await systems.serve(hostEnd, folder);
  const bridge = createFileSystemBridgeProxy({ port: wrapMessagePort(farEnd) });
  onTestFinished(() => bridge.dispose());
  await bridge.ready;
  expect(posted).not.toHaveBeenCalled();
});
