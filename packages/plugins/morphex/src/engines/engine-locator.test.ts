/*
 * Runs the host locator against a small local server that serves chosen bytes or misbehaves in a
 * chosen way. The tests share one made-up engine, "part", whose digests are computed from its
 * plain and its gzipped bytes. They go from success in both layouts, through addresses and ids
 * that are refused, to deliveries that must fail with an exact message and exact details.
 */
import { gzipSync } from 'node:zlib';
import { sha256Hex } from '@zorlen/core';
import { expect, test } from 'vitest';
import { startEngineHost } from '../fixtures/engine-host.ts';
import { createEngineLocator, type FileFacts } from './engine-locator.ts';

const wasm = new TextEncoder().encode('an engine');
const packed = gzipSync(wasm);
const factsOf = (bytes: Uint8Array): FileFacts => ({
  byteLength: bytes.length,
  sha256: sha256Hex(bytes),
});
/**
 * The expected digest is in capitals here, so success also shows that letter case doesn't count.
 */
const upperCase = ({ byteLength, sha256 }: FileFacts) => ({
  byteLength,
  sha256: sha256.toUpperCase(),
});
/**
 * The gzip digest stays in lower case because it is also part of the path below.
 */
const digests = { part: { gzip: factsOf(packed), wasm: upperCase(factsOf(wasm)) } };
const packedPath = `/blobs/sha256/${digests.part.gzip.sha256}`;

test('an engine is found in both layouts', async () => {
  const host = await startEngineHost({ '/a/part_bg.wasm': wasm, [`/a${packedPath}`]: packed });
  // Undefined asks for /a/part_bg.wasm, "digest" for the packed file under /a/blobs/sha256/.
  for (const layout of [undefined, 'digest']) {
    const locate = createEngineLocator({ engines: { baseUrl: `${host}a/`, layout }, digests });
    const response = await locate('part');
    expect(response.headers.get('Content-Type')).toBe('application/wasm');
    expect(new Uint8Array(await response.arrayBuffer())).toEqual(wasm);
  }
});

test.for([
  ['engines', 'engines.baseUrl "engines" is not a URL'],
  ['http://host/engines', /must be an http\(s\) directory URL without credentials/],
  ['http://me@host/', /must be an http/],
  ['http://host/?a', /must be an http/],
  ['http://host/#a', /must be an http/],
  ['file:///engines/', /must be an http/],
] as const)('the address %s is refused at once', ([baseUrl, message]) => {
  expect(() => createEngineLocator({ engines: { baseUrl }, digests })).toThrow(message);
});

test('an engine that nobody knows is not asked for', async () => {
  const locate = createEngineLocator({ engines: { baseUrl: 'http://127.0.0.1:1/' }, digests });
  // Each plain object inherits a toString, so a lookup that isn't limited to own keys would find
  // something here.
  await expect(locate('toString')).rejects.toMatchObject({
    message: 'morphex-ts/digests names no toString engine',
    issue: { code: 'KERNEL_NOT_PREPARED' },
  });
  // A known id does get as far as the network, where nothing is expected to listen on port 1.
  await expect(locate('part')).rejects.toMatchObject({
    message:
      'morphex could not load the part engine from 127.0.0.1:1: the host could not be reached.',
    issue: { code: 'KERNEL_BINDING_FAILED', details: { engineFailure: 'unreachable' } },
  });
});

const notPacked = new TextEncoder().encode('no gzip');
/**
 * Replacing the first byte by 0 keeps the length of 9, so the length check passes and only the
 * digest can tell.
 */
const sameLength = wasm.with(0, 0);

test.for<
  [
    what: string,
    answer: Parameters<typeof startEngineHost>[0][string],
    layout: string,
    reason: string,
    facts: object,
  ]
>([
  [
    'a lost engine',
    (response) => response.writeHead(404).end(),
    'flat',
    'the host answered HTTP 404',
    { status: 404 },
  ],
  [
    'a redirect',
    (response) => response.writeHead(302, { Location: '/part' }).end(),
    'flat',
    'the host redirected, and engines are never fetched through a redirect',
    { engineFailure: 'redirect', status: 302 },
  ],
  [
    'an engine that breaks off',
    (response) => {
      // The status 200 arrives, but only 2 of 100 promised bytes do. The failure thus shows while
      // the body is read, not when the request is made.
      response.writeHead(200, { 'Content-Length': 100 });
      response.write('an', () => response.destroy());
    },
    'flat',
    'the host could not be reached',
    { engineFailure: 'unreachable' },
  ],
  [
    'too few bytes',
    wasm.subarray(1),
    'flat',
    'the wasm bytes failed the byteLength check against morphex-ts/digests',
    { check: 'byteLength', file: 'wasm' },
  ],
  [
    'other bytes',
    sameLength,
    'flat',
    'the wasm bytes failed the sha256 check against morphex-ts/digests',
    { check: 'sha256', file: 'wasm' },
  ],
  [
    'other packed bytes',
    packed.subarray(1),
    'digest',
    'the gzip bytes failed the byteLength check against morphex-ts/digests',
    { check: 'byteLength', file: 'gzip' },
  ],
  [
    'bytes that are not packed',
    notPacked,
    'digest',
    'the gzip bytes failed the gunzip check against morphex-ts/digests',
    { check: 'gunzip', file: 'gzip' },
  ],
])('%s is told, and never used', async ([what, answer, layout, reason, facts]) => {
  // Here the expected facts are those of the unpacked text, or the length check would stop it
  // before gunzip is tried.
  const isBroken = what === 'bytes that are not packed';
  const gzip = isBroken ? factsOf(notPacked) : digests.part.gzip;
  // The server knows just this one path, so it must be the one that the locator builds for the
  // layout.
  const path = layout === 'digest' ? `/blobs/sha256/${gzip.sha256}` : '/part_bg.wasm';
  const baseUrl = await startEngineHost({ [path]: answer });
  const known = { part: { ...digests.part, gzip } };
  const locate = createEngineLocator({ engines: { baseUrl, layout }, digests: known });
  const { host } = new URL(baseUrl);
  await expect(locate('part')).rejects.toMatchObject({
    name: 'MorphexEngineError',
    message: `morphex could not load the part engine from ${host}: ${reason}.`,
    issue: { details: { format: 'part', host, url: new URL(path, baseUrl).href, ...facts } },
  });
});
