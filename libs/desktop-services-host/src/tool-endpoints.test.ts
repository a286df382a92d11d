/*
 * Sends real HTTP requests to one `ToolEndpoints` and follows it from listening to closing. The
 * steps build on each other, so their order matters.
 */
import { request } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ToolEndpoints } from './tool-endpoints.ts';

test('hands each request to the endpoint of its path', async () => {
  const log = vi.fn();
  const endpoints = new ToolEndpoints(log);
  onTestFinished(() => endpoints.close());
  endpoints.listen();
  // The second call must change nothing: the log below holds a single `mcp-listening`.
  endpoints.listen();
  await expect.poll(() => endpoints.origin).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/);
  expect(log.mock.calls).toEqual([['mcp-listening', { origin: endpoints.origin }]]);

  const unregister = endpoints.register('/p', {
    handle: async (_, response) => void response.end('tools'),
  });
  endpoints.register('/broken', { handle: () => Promise.reject(new Error('broken')) });
  // Uses `node:http` because `fetch` doesn't let a caller set the `host` header. Gives status and
  // body as one string, so `403 ` means an empty body.
  const ask = async (path: string, headers: Readonly<Record<string, string>> = {}) => {
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    const { port } = new URL(endpoints.origin);
    request({ port, path, host: '127.0.0.1', headers }, async (response) =>
      resolve(`${response.statusCode} ${await text(response)}`),
    )
      .on('error', reject)
      .end();
    return promise;
  };
  expect(await ask('/p?query')).toBe('200 tools');
  const { port } = new URL(endpoints.origin);
  const ours = { host: `localhost:${port}`, origin: endpoints.origin };
  expect(await ask('/p', ours)).toBe('200 tools');
  const others = [{ host: `example.org:${port}` }, { origin: 'http://example.org' }];
  // Browsers send the origin `null` for pages without one of their own, such as sandboxed frames.
  for (const headers of [...others, { origin: 'null' }])
    expect(await ask('/p', headers)).toBe('403 ');
  expect(await ask('/other')).toBe('404 ');
  expect(await ask('//')).toBe('404 '); // no address at all
  expect(await ask('/broken')).toBe('500 ');
  // The caller sees only a bare 500; the reason goes to the log.
  expect(log).toHaveBeenCalledWith('mcp.failed', { message: 'broken' });
  unregister();
  expect(await ask('/p')).toBe('404 ');
  endpoints.close();
  expect(endpoints.origin).toBe('');
});
