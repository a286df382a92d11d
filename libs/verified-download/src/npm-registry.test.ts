import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { npmRegistryAddress } from './npm-registry.ts';

test.skipIf(process.platform === 'win32')(
  'tells where the person’s registry is, but not how they sign in there',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'qiv-npm-'));
    onTestFinished(() => rm(folder, { recursive: true }));
    const npm = `#!/bin/sh\n[ "$*" = "config get registry" ] && echo https://me:a-password@packages.example/npm/\n`;
    await writeFile(join(folder, 'npm'), npm, { mode: 0o700 });
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);
    onTestFinished(() => void vi.unstubAllEnvs());
    expect(await npmRegistryAddress(60_000)).toBe('https://packages.example/npm/');
  },
);
