/*
 * Takes a HEIC photo through the path an attached picture takes. A kernel host is started for a
 * temporary project, the converter sends its requests there, and normalizeImageAttachment gets the
 * converter's sources and transcode spread into its options.
 */
import { mkdir, mkdtemp, readFile, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { normalizeImageAttachment } from '@zorlen/agent-host';
import { probeImage } from '@zorlen/core/images';
import { InternalAuthority } from '@zorlen/filesystem';
import { expect, onTestFinished, test } from 'vitest';
import { startKernelHost } from '../fixtures/start-kernel-host.ts';
import { openImageConverter } from './image-converter.ts';

test('photos as phones take them become pictures that models see', async () => {
  // The temporary folder can be reached through a symbolic link, as on macOS, so realpath settles
  // on one spelling before the root is admitted.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-photos-')));
  const root = join(folder, 'project');
  await mkdir(root);
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  authority.admit(root);
  const client = startKernelHost(authority, root);
  onTestFinished(async () => {
    // The authority keeps its directory inside this folder, so it closes before the folder is
    // deleted.
    await authority.close();
    await rm(folder, { recursive: true });
  });
  const converter = await openImageConverter({ runtimeClientFor: async () => client }, root);
  const photo = join(
    import.meta.dirname,
    '../../../../packages/plugins/heif/src/fixtures/halves.heic',
  );
  const bytes = new Uint8Array(await readFile(photo));
  const admitted = await normalizeImageAttachment({ bytes, ...converter });
  expect(admitted).toMatchObject({ status: 'stored', format: 'heic', converted: true });
  // The condition narrows the type so that bytes can be read; another status has already failed
  // the expectation above.
  if (admitted.status === 'stored') expect(probeImage(admitted.bytes)?.format).toBe('jpeg');
});
