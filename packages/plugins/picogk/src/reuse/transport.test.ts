/*
 * Runs the transport against an in-memory capability host, with the callback given to reuse
 * playing the worker. The callback finds earlier results as files in the known folder, writes its
 * own into the computed folder, and returns the action and byte length of each. One test carries a
 * result across two transports through the host, the other repeats builds on a single transport.
 */
import { existsSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { createComputeCapabilityHost } from '@zorlen/runtime/compute';
import { expect, onTestFinished, test } from 'vitest';
import { makeEnvelope, sphereAction } from '../fixtures/results.ts';
import { createComputeWorkerTransport } from './transport.ts';

const { signal } = new AbortController();

/** Opens a transport as in a kernel host that has just started. */
function openTransport() {
  const [workspacePath, artifactPath] = ['workspace', 'artifacts'].map((name) => {
    // Each transport gets fresh folders, so nothing passes between two of them on disk. The
    // cleanup is registered with the running test, so this helper has to be called inside one.
    const folder = realpathSync(mkdtempSync(join(tmpdir(), `qiv-transport-${name}-`)));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    return folder;
  }) as [string, string];
  return createComputeWorkerTransport({
    workspacePath,
    artifactPath,
    producer: { id: 'picogk', version: '1', implementationAssets: [] },
    environment: {},
    maxEncodedBytes: 1000,
    maxNativeBytes: 0,
    maxEntries: 10,
  });
}

test('a build finds what was computed before the kernel host started', async () => {
  const host = createComputeCapabilityHost({ binding: { mode: 'memory' }, workspace: 'worker' });
  onTestFinished(() => host.dispose());
  const runtime = () => ({ compute: host.capability(signal), signal });
  const bytes = makeEnvelope('vdb', Buffer.from('sphere'));
  await openTransport().reuse(runtime(), async ({ compute }) => {
    const { action, name } = sphereAction(1, compute!);
    writeFileSync(join(compute!.computed, name), bytes);
    return { computed: [{ action, byteLength: bytes.length }] };
  });
  // Publication is permitted and drained before the second transport opens, because the two have
  // only the host in common.
  host.permitPublication();
  await host.drain();

  await openTransport().reuse(runtime(), async ({ compute }) => {
    const { name } = sphereAction(1, compute!);
    // The file may arrive after the callback has started, so its presence is polled for.
    await eventually(() => expect(existsSync(join(compute!.known, name))).toBe(true));
    return {};
  });
});

test('a result that leads out of the folder of results costs only the reuse', async () => {
  const host = createComputeCapabilityHost({ binding: { mode: 'memory' }, workspace: 'worker' });
  onTestFinished(() => host.dispose());
  const transport = openTransport();
  const runtime = { compute: host.capability(signal), signal };
  const bytes = makeEnvelope('vdb', Buffer.from('sphere'));
  const build = (link: boolean) =>
    transport.reuse(runtime, async ({ compute }) => {
      const { action, name } = sphereAction(1, compute!);
      // Looked up before anything is written, so it tells what earlier builds left behind.
      const wasKnown = existsSync(join(compute!.known, name));
      const path = join(compute!.computed, name);
      // The suffix puts the target beside the computed folder, not in it; the link inside still
      // bears the expected name and leads to whole bytes.
      const target = link ? `${compute!.computed}-elsewhere` : path;
      writeFileSync(target, bytes);
      if (link) symlinkSync(target, path);
      return { wasKnown, computed: [{ action, byteLength: bytes.length }] };
    });
  // The build must resolve with its own outcome although its result cannot be kept.
  expect(await build(true)).toMatchObject({ wasKnown: false });
  // Nothing is known yet, which shows that the linked result was dropped; the regular file written
  // now is what the third build finds.
  expect(await build(false)).toMatchObject({ wasKnown: false });
  expect(await build(false)).toMatchObject({ wasKnown: true });
});
