import { createHash } from 'node:crypto';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import {
  fetchVerified,
  integrityMatches,
  integrityToHex,
  readTarEntries,
  readTarGzipEntries,
  resolveLinkTarget,
} from './index.ts';
import { tarOf } from './testing/index.ts';

const pinOf = (text: string, algorithm = 'sha512') =>
  `${algorithm}-${createHash(algorithm).update(text).digest('base64')}`;
const { signal } = new AbortController();

/** Answers with each listener in turn, and with the last one from then on. */
async function serve(...listeners: RequestListener[]) {
  const paths: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    listeners[Math.min(paths.push(request.url), listeners.length) - 1]!(request, response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/file`, paths };
}

const status =
  (code: number, headers = {}): RequestListener =>
  (_, response) =>
    void response.writeHead(code, headers).end('no');
const file: RequestListener = (_, response) => void response.end('file');
const cutOff: RequestListener = (_, response) => {
  response.writeHead(200, { 'content-length': 100 }).write('part', () => response.destroy());
};

test('tries again what may pass, and gives back nothing but the pinned bytes', async () => {
  const { url, paths } = await serve(status(503), cutOff, file);
  const bytes = await fetchVerified({ url, integrity: pinOf('file'), byteLength: 4, signal });
  expect(new TextDecoder().decode(bytes)).toBe('file');
  expect(paths).toHaveLength(3);
  await expect(fetchVerified({ url, integrity: pinOf('other'), signal })).rejects.toMatchObject({
    code: 'INTEGRITY_MISMATCH',
    message: `${url} does not match its pinned integrity.`,
  });
  expect(paths).toHaveLength(4); // other bytes are not asked for again
});

test.each([
  ['a missing file', [status(404)], {}, 'HTTP 404', 1],
  ['a server that stays busy', [status(429)], {}, 'HTTP 429', 4],
  ['a short file', [file], { byteLength: 5 }, '4 of 5 bytes', 4],
  ['a long file', [file], { maximumBytes: 3 }, 'Stream exceeds 3 bytes.', 1],
  [
    'a redirect without encryption',
    [status(302, { location: 'http://127.0.0.1/other' })],
    { redirect: { maximum: 1, allow: () => true } },
    'redirect to http://127.0.0.1 refused',
    1,
  ],
])('refuses %s', async (_, listeners, options, detail, requests) => {
  const { url, paths } = await serve(...listeners);
  const download = fetchVerified({ url, integrity: pinOf('file'), signal, ...options });
  await expect(download).rejects.toMatchObject({ code: 'DOWNLOAD_FAILED', detail });
  expect(paths).toHaveLength(requests);
});

test('tells what the network said, and ends with the caller', async () => {
  const { url } = await serve((request) => request.socket.destroy());
  const download = fetchVerified({ url, integrity: '', signal });
  await expect(download).rejects.toMatchObject({
    detail: expect.stringMatching(/^Transport attempt 4\/4; codes: (?:ECONNRESET|UND_ERR_SOCKET)$/),
  });
  const caller = new AbortController();
  const silent = await serve(() => caller.abort(new Error('enough')));
  const aborted = fetchVerified({ url: silent.url, integrity: '', signal: caller.signal });
  await expect(aborted).rejects.toThrow('enough');
});

test('checks pins by their strongest digest', () => {
  const bytes = new TextEncoder().encode('file');
  expect(integrityMatches(bytes, `${pinOf('x', 'sha256')} ${pinOf('file')}`)).toBe(true);
  expect(integrityMatches(bytes, `${pinOf('file', 'sha256')} ${pinOf('x')}`)).toBe(false);
  expect(integrityMatches(bytes, pinOf('file', 'sha1'))).toBe(true);
  expect(integrityMatches(bytes, `${pinOf('file')}?option`)).toBe(false);

  const pin = pinOf('file', 'sha256');
  const hex = createHash('sha256').update('file').digest('hex');
  expect(integrityToHex(pin)).toEqual({ algorithm: 'sha256', hex });
  for (const wrong of [pin.slice(0, -1), pinOf('file', 'sha1'), `${pin} ${pin}`]) {
    expect(() => integrityToHex(wrong)).toThrow('is not a sha256, sha384 or sha512 SRI string.');
  }
});

test.each([
  ['a/c/link', '../b', 'a/b'],
  ['a/link', '../../b', undefined],
  ['link', '.', undefined],
  ['d/link', 'x//./y', 'd/x/y'],
  ['link', '/etc', undefined],
])('a link %s to %s leads to %s', (path, text, target) => {
  expect(resolveLinkTarget(path, text)).toBe(target);
});

test('unpacks files below the stripped folder, and links only where they are wanted', async () => {
  const longName = `package/${'long/'.repeat(60)}name`;
  const archive = await tarOf(
    { name: 'package/a', text: 'old' },
    { name: 'package/a', text: 'new', mode: 0o755 },
    { name: longName, text: 'deep' },
    { name: 'package/link', type: 'symlink', linkname: 'a' },
    { name: 'above' },
  );
  const { entries } = await readTarGzipEntries(gzipSync(archive), { stripComponents: 1 });
  expect(entries.map(({ path, bytes }) => [path, new TextDecoder().decode(bytes)])).toEqual([
    ['a', 'new'],
    [longName.slice(8), 'deep'],
  ]);
  const linked = await readTarEntries(archive, { stripComponents: 1, links: 'contained' });
  expect(linked.entries[2]).toMatchObject({ path: 'link', symlinkTarget: 'a' });
});

test.each([
  ['unsafe-path', { name: 'package/../../evil' }],
  ['unsafe-path', { name: '/evil' }],
  ['unsafe-path', { name: 'package\\..\\evil' }],
  ['escaping-link', { name: 'link', type: 'symlink', linkname: '../evil' }],
] as const)('refuses an %s', async (reason, member) => {
  const archive = await tarOf(member);
  await expect(readTarEntries(archive, { links: 'contained' })).rejects.toMatchObject({
    code: 'EXTRACTION_REFUSED',
    reason,
  });
});

test('stops at its limits before it has unpacked all', async () => {
  const limits = { maximumUnpackedBytes: 1000, maximumEntries: 2 };
  const zeros = gzipSync(new Uint8Array(50_000_000));
  await expect(readTarGzipEntries(zeros, limits)).rejects.toMatchObject({ reason: 'limit' });
  const large = gzipSync(await tarOf({ name: 'a', text: 'a'.repeat(1001) }));
  await expect(readTarGzipEntries(large, limits)).rejects.toMatchObject({ reason: 'limit' });
  const many = gzipSync(await tarOf({ name: 'a' }, { name: 'b' }, { name: 'c' }));
  await expect(readTarGzipEntries(many, limits)).rejects.toMatchObject({ reason: 'limit' });
  const cut = (await tarOf({ name: 'a', text: 'text' })).subarray(0, 600);
  await expect(readTarEntries(cut)).rejects.toThrow('Unexpected end of data');
});
