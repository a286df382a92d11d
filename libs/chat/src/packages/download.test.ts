/*
 * Serves an archive that understates its unpacked size from a local server, and checks that
 * withPackage unpacks it nevertheless.
 */
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { tarOf } from '@zorlen/verified-download/testing';
import { expect, onTestFinished, test } from 'vitest';
import { withPackage } from './download.ts';

test('a package that unpacks to more than it tells is unpacked all the same', async () => {
  const tar = await tarOf({ name: 'package/package.json', text: '{}' });
  // A gzip file may consist of several, and tells the size of the last one alone.
  const archive = Buffer.concat([gzipSync(tar.subarray(0, -1)), gzipSync(tar.subarray(-1))]);
  const server = createServer((_, response) => void response.end(archive));
  onTestFinished(() => void server.close());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const request = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    integrity: `sha512-${createHash('sha512').update(archive).digest('base64')}`,
    signal: new AbortController().signal,
  };
  // The last gzip part holds one byte, so the archive tells a size of 1. The first attempt may
  // unpack no more than that and gives up as too large; withPackage then downloads the archive
  // again and unpacks it with the general limit.
  const outcome = await withPackage(request, async (outcome) => outcome);
  expect(outcome).toMatchObject({ files: [{ path: 'package.json' }] });
});
