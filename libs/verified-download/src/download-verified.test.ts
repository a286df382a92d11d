/*
 * Runs `downloadVerified` against a local HTTP server that answers well or with one particular
 * fault. The helper starts the server and a temporary folder for each test, and hands back the
 * error as a value, so that the tests can look at both the outcome and the folder.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { downloadVerified } from './index.ts';

const content = Buffer.alloc(300_000, 'release');
const sha512 = createHash('sha512').update(content).digest('base64');

async function download(answer: RequestListener) {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-download-'));
  const server = createServer(answer);
  // Port 0 lets the system choose a free one, which is read back below for the address.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.close().closeAllConnections();
    rmSync(folder, { recursive: true });
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/file`;
  const steps: number[] = [];
  const onProgress = (bytes: number) => void steps.push(bytes);
  const [path, byteLength] = [join(folder, 'file'), content.length];
  // Stays undefined when the download succeeds, as the promise then resolves with nothing.
  const failure = await downloadVerified({ url, path, sha512, byteLength, onProgress }).catch(
    (error: unknown) => error as Error,
  );
  return { folder, path, steps, failure };
}

test('a large file goes to the disk, and tells how far it is', async () => {
  const { path, steps, failure } = await download((_, response) => void response.end(content));
  assert.equal(failure, undefined);
  assert.ok(readFileSync(path).equals(content));
  assert.equal(steps.at(-1), content.length);
  assert.deepEqual(
    steps,
    steps.toSorted((a, b) => a - b),
  );
});

const changed = Buffer.from(content);
// Flips one bit and keeps the length, so that the digest alone can tell the difference.
changed[200_000]! ^= 1;
for (const [fault, answer, message] of [
  ['changed byte', (_, response) => void response.end(changed), /pinned integrity/],
  [
    'byte too much',
    (_, response) => void response.end(Buffer.concat([content, Buffer.alloc(1)])),
    /pinned length/,
  ],
  ['missing byte', (_, response) => void response.end(content.subarray(1)), /pinned length/],
  [
    'redirect',
    (_, response) => void response.writeHead(302, { location: '/other' }).end(),
    /HTTP 302/,
  ],
  [
    'connection that breaks',
    (_, response) => void response.write(content.subarray(9), () => response.destroy()),
    /terminated/,
  ],
] satisfies [string, RequestListener, RegExp][]) {
  test(`a ${fault} leaves nothing behind`, async () => {
    const { folder, failure } = await download(answer);
    assert.match(String(failure), message);
    // Neither the file nor its ".part" may remain.
    assert.deepEqual(readdirSync(folder), []);
  });
}
