/*
 * Tests binding against a bench whose camera port is a local TLS server that the first test
 * switches on midway. That test binds with the camera off, reads the pins from the stored record,
 * then binds again to gain the missing one. The second fills the host with unfinished tries before
 * it binds.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createServer } from 'node:tls';
import { onTestFinished, test } from 'vitest';
import { createCertificate } from '../fixtures/certificate.ts';

const camera = createServer(createCertificate(mkdtempSync(join(tmpdir(), 'camera-'))));
let isCameraOn = false;
// This event comes before the TLS handshake, so a camera that is off shows no certificate.
camera.on('connection', (socket) => {
  if (!isCameraOn) socket.destroy();
});
camera.listen(0, '127.0.0.1');
await once(camera, 'listening');
const { port } = camera.address() as AddressInfo;
// The port is known only after listening. A static import of the fixture would run before this is
// set.
process.env['QIV_BENCH_CAMERA_PORT'] = String(port);
const { bind, findMachine, open, startBench } = await import('../fixtures/opened-bench.ts');

test('a machine whose camera is off is added without it, and has it once it is added again', async () => {
  onTestFinished(() => void camera.close());
  await startBench();
  const storeRoot = mkdtempSync(join(tmpdir(), 'machines-'));
  const opened = await open(storeRoot);
  const machineId = await bind(opened);
  const pinned = () => {
    const record = JSON.parse(readFileSync(join(storeRoot, machineId, 'machine.json'), 'utf8'));
    return Object.keys(record.connection.serviceTrust);
  };
  assert.deepEqual(pinned(), ['control']);

  const page = opened.connect();
  const candidate = await findMachine(page);
  isCameraOn = true;
  const begun = await page.beginBinding({ candidate, name: 'My bench' });
  assert(begun.status === 'operator-action-required');
  assert.equal((await opened.host.completeBinding(begun)).machineId, machineId);
  assert.deepEqual(pinned(), ['control', 'camera']);
  assert.equal((await page.beginBinding({ candidate, name: 'My bench' })).status, 'bound');
});

test('tries that came to nothing don’t keep a machine from being added', async () => {
  await startBench();
  const opened = await open();
  const page = opened.connect();
  const candidate = await findMachine(page);
  // More than the 64 ceremonies that are kept, so the last six tries each push out the oldest.
  for (let tries = 0; tries < 70; tries += 1) {
    await page.beginBinding({ candidate, name: 'My bench' });
  }
  await bind(opened);
});
