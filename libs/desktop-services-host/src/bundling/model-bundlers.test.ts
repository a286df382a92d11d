import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createRemoteBundler } from '@zorlen/module-vm/remote';
import { wrapMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createConnection } from '../fixtures/connection.ts';
import { ModelBundlers } from './model-bundlers.ts';

test('a bundler that hangs is ended, which its kernel host hears', async () => {
  vi.useFakeTimers();
  const folder = mkdtempSync(join(tmpdir(), 'qiv-bundlers-'));
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });
  writeFileSync(join(folder, 'main.js'), 'export const size = 7;');
  const files = { servedRoot: async () => folder, serveChannel() {} };
  const { hostEnd, farEnd } = createConnection();
  await new ModelBundlers(files, () => ({}) as never).serve(hostEnd, { workspaceRoot: folder });
  const bundleSources = createRemoteBundler(wrapMessagePort(farEnd));
  const request = { entryPath: 'main.js', modules: new Map(), locked: true };
  const bundle = () => bundleSources(request, new AbortController().signal);
  expect(await bundle()).toMatchObject({ success: true });
  vi.advanceTimersByTime(60_000); // at one go, so that no sign of life arrives meanwhile
  await vi.waitFor(async () => expect(await bundle()).toBeUndefined());
});
