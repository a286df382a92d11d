/*
 * Runs both ends of the slicing channel in one process over a MessageChannel, and checks that a
 * failure keeps its code and message on the way back and that the same channel still slices after
 * minutes of silence.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { wrapMessagePort } from '@zorlen/rpc';
import { afterAll, assert, expect, onTestFinished, test, vi } from 'vitest';
import { readBambuContainer } from '../container/index.ts';
import { installStandIn } from '../testing/index.ts';
import { createRemoteSlicer, serveBambuStudio } from './index.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-remote-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('a process that may start no programs slices through another one', async () => {
  // Faked before the channel is made, so that a timer set by either end would run on the clock
  // advanced below.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { port1, port2 } = new MessageChannel();
  const programs = Promise.withResolvers<void>();
  serveBambuStudio(wrapMessagePort(port1), programs.promise);
  const slice = createRemoteSlicer(wrapMessagePort(port2));
  const { signal } = new AbortController();
  // 84 bytes for the header and count of a binary STL, and 50 for one triangle.
  const parts = [{ stl: new Uint8Array(84 + 50) }];
  const path = process.env['PATH'];
  try {
    process.env['PATH'] = folder; // nothing is installed there
    programs.resolve();
    await expect(slice({}, parts, signal)).rejects.toMatchObject({
      code: 'BAMBU_STUDIO_UNAVAILABLE',
      message: 'Slicing with Bambu Studio needs the Qiv desktop app with Bambu Studio installed.',
    });
    vi.advanceTimersByTime(10 * 60_000); // the other one stood still for minutes, as a busy computer has it
    vi.useRealTimers();
    // The server is still the same one, so the program has to be looked up anew for this call.
    process.env['PATH'] = installStandIn(folder).binDir;
    const archive = await slice({ plate: 'cool', preset: 'fine' }, parts, signal);
    assert.equal(readBambuContainer(archive).bedType, 'Cool Plate');
  } finally {
    process.env['PATH'] = path;
    port1.close();
  }
});
