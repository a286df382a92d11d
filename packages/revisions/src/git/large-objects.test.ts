import { createHash } from 'node:crypto';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { openProject } from '../fixtures/revisions.ts';

const content = Buffer.from('solid scan');
const pointer = { oid: createHash('sha256').update(content).digest('hex'), size: content.length };

/** A remote that answers as told. It notes who asks. */
async function openRemote(
  answer: { readonly status?: number; readonly error?: object; readonly bytes?: Uint8Array } = {},
) {
  const askers: (string | undefined)[] = [];
  const json = (response: ServerResponse, status: number, value: object) =>
    response
      .writeHead(status, { 'content-type': 'application/vnd.git-lfs+json' })
      .end(JSON.stringify(value));
  const server = createServer((request, response) => {
    request.resume();
    if (request.method === 'GET') return void response.end(answer.bytes);
    askers.push(request.headers.authorization);
    if (answer.status) return void json(response, answer.status, { message: 'No.' });
    const actions = { download: { href: `${url}/object` } };
    const found = answer.error ? { error: answer.error } : { authenticated: true, actions };
    json(response, 200, { transfer: 'basic', objects: [{ ...pointer, ...found }] });
  });
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve);
  });
  onTestFinished(() => void server.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { url: `${url}/project.git`, askers };
}

test('an object comes from the first remote that gives its own bytes', async () => {
  const { port, git } = openProject({ authorizationFor: async ({ name }) => `Bearer ${name}` });
  await port.initStore();
  const lacking = await openRemote({ error: { code: 404, message: 'Object does not exist' } });
  git('remote', 'add', 'a', lacking.url);
  git('config', 'branch.main.remote', 'a');
  await expect(port.fetchLargeObjectsByOid([pointer])).rejects.toMatchObject({
    code: 'MISSING_LARGE_OBJECT',
  });

  const lying = await openRemote({ bytes: Buffer.from('wrong scan') });
  git('remote', 'add', 'b', lying.url);
  await expect(port.fetchLargeObjectsByOid([pointer])).rejects.toThrow('not its own');
  expect(await port.readLargeObject(pointer)).toBeUndefined();

  const closed = await openRemote({ status: 401 });
  git('remote', 'set-url', 'b', closed.url);
  await expect(port.fetchLargeObjectsByOid([pointer])).rejects.toMatchObject({
    code: 'REMOTE_UNAUTHENTICATED',
  });

  const good = await openRemote({ bytes: content });
  git('remote', 'add', 'c', good.url);
  await port.fetchLargeObjectsByOid([pointer]);
  expect(Buffer.from((await port.readLargeObject(pointer))!)).toEqual(content);
  expect([lacking, lying, good].map(({ askers }) => askers.at(-1))).toEqual([
    'Bearer a',
    'Bearer b',
    'Bearer c',
  ]);
});
