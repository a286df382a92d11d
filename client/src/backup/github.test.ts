/*
 * Checks how a typed text becomes a repository's name, and how the answer about that name becomes
 * an address with an id or an error that people can read. A local HTTP server plays GitHub's part,
 * so the answers are fixed and the network isn't needed.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { findRepository, repositoryNameIn } from './github.ts';

test.each([
  ['ada/plate', 'ada/plate'],
  [' https://github.com/ada/plate.js/tree/main ', 'ada/plate.js'],
  ['https://github.com/ada/plate.git', 'ada/plate'],
  ['git@github.com:ada/plate.git', 'ada/plate'],
  ['plate', undefined],
  ['https://example.org/ada/plate', undefined],
])('“%s” names the repository %s', (text, name) => {
  expect(repositoryNameIn(text)).toBe(name);
});

test('GitHub tells which repository that is, and people read why not', async () => {
  const answers: Readonly<Record<string, readonly [number, string]>> = {
    '/repos/ada/plate': [200, '{"id": 42}'],
    '/repos/ada/busy': [403, '{"message": "rate limit"}'],
    '/repos/ada/odd': [200, '<html>'],
  };
  const server = createServer(({ url = '' }, response) => {
    // A path that isn't listed gets 404, which is how “ada/hidden” comes to have no public
    // repository.
    const [status, body] = answers[url] ?? [404, ''];
    response.writeHead(status).end(body);
  });
  await new Promise<void>((resolve) => {
    // Port 0 lets the system pick a free one, so it can be read only after listening has begun.
    server.listen(0, '127.0.0.1', resolve);
  });
  onTestFinished(() => void server.close());
  const api = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const repositoryId = '42';
  expect(await findRepository('ada/plate', api)).toEqual({
    url: 'https://github.com/ada/plate.git',
    repositoryId,
  });
  const url = 'git@github.com:ada/plate.git';
  expect(await findRepository(url, api)).toEqual({ url, repositoryId });
  await expect(findRepository('ada/hidden', api)).rejects.toThrow('no public repository');
  // The first fails by its status 403, the second because HTML with status 200 yields no id.
  for (const name of ['ada/busy', 'ada/odd']) {
    await expect(findRepository(name, api)).rejects.toThrow('Try again later');
  }
});
