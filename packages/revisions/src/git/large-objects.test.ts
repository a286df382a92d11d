/*
 * Runs the port's fetching of large objects through the real git-lfs, against small HTTP servers
 * on this machine and, in the last test, a folder remote. Each server gives one fixed answer and
 * notes who asked, so a test checks both the outcome and which remotes were approached. The store
 * is set up before remotes are set and objects are asked for. In the first test the backup is
 * replaced step by step while origin stays, so its steps depend on their order.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { copyWithoutLargeObjects } from '../fixtures/copies.ts';
import { openProject } from '../fixtures/revisions.ts';
import { gitCommandActivity } from './command.ts';

const content = Buffer.from('solid scan');
const pointerOf = (bytes: Uint8Array) => ({
  oid: createHash('sha256').update(bytes).digest('hex'),
  size: bytes.length,
});
const pointer = pointerOf(content);

/** A remote that answers as told. It notes who asks. */
async function openRemote(
  answer: { readonly status?: number; readonly error?: object; readonly bytes?: Uint8Array } = {},
) {
  // Holds the authorization header of each request other than a GET, also of those that are then
  // refused, and undefined where none was sent.
  const askers: (string | undefined)[] = [];
  const json = (response: ServerResponse, status: number, value: object) =>
    response
      .writeHead(status, { 'content-type': 'application/vnd.git-lfs+json' })
      .end(JSON.stringify(value));
  const server = createServer((request, response) => {
    request.resume();
    // A GET fetches the bytes themselves. The question which objects there are comes as a POST and
    // goes on below.
    if (request.method === 'GET') return void response.end(answer.bytes);
    askers.push(request.headers.authorization);
    if (answer.status === 404) return void response.writeHead(404).end(); // it knows no large files
    if (answer.status) return void json(response, answer.status, { message: 'No.' });
    // The url is set further down, after the server listens. No request can come earlier, since
    // nobody knows the port until then.
    const actions = { download: { href: `${url}/object` } };
    const found = answer.error ? { error: answer.error } : { authenticated: true, actions };
    // Names the one pointer whatever was asked for, so a server without a status suits only tests
    // that fetch this object.
    json(response, 200, { transfer: 'basic', objects: [{ ...pointer, ...found }] });
  });
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve);
  });
  onTestFinished(() => void server.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { url: `${url}/project.git`, askers };
}

test('an object comes from the backup, and from elsewhere once the person wants that', async (context) => {
  context.skip(!canRun('git-lfs'));
  // The remote's own address is in its token, so the end of the test can tell whether each server
  // got the one meant for it.
  const { port, git } = openProject({ authorizationFor: async ({ url }) => `Bearer ${url}` });
  await port.initStore();
  const fetching = () => port.fetchLargeObjectsByOid([pointer]);
  const good = await openRemote({ bytes: content });
  git('remote', 'add', 'origin', good.url);
  git('config', 'branch.main.remote', 'origin');
  await expect(fetching()).rejects.toMatchObject({ code: 'MISSING_LARGE_OBJECT', url: good.url });

  // These bytes are as long as the real ones, 10 each, so only the hash gives them away.
  const lying = await openRemote({ bytes: Buffer.from('wrong scan') });
  await port.setRemote({ name: 'backup', url: lying.url });
  await expect(fetching()).rejects.toThrow('not its own');
  expect(await port.readLargeObject(pointer)).toBeUndefined();

  // A refusal is thrown before origin is mentioned, as the backup may still have the object.
  const closed = await openRemote({ status: 401 });
  await port.setRemote({ name: 'backup', url: closed.url });
  await expect(fetching()).rejects.toMatchObject({ code: 'REMOTE_UNAUTHENTICATED' });

  // A server without large files counts as no refusal, so the error names origin, the remote not
  // yet agreed to.
  const withoutLargeFiles = await openRemote({ status: 404 });
  await port.setRemote({ name: 'backup', url: withoutLargeFiles.url });
  await expect(fetching()).rejects.toMatchObject({ url: good.url });

  // Here the request succeeds, and the 404 belongs to the single object.
  const lacking = await openRemote({ error: { code: 404, message: 'Object does not exist' } });
  await port.setRemote({ name: 'backup', url: lacking.url });
  await expect(fetching()).rejects.toMatchObject({ url: good.url });
  expect(good.askers).toEqual([]);
  await expect(port.agreeToLargeObjectsFrom(lying.url)).rejects.toThrow('no longer names');
  await port.agreeToLargeObjectsFrom(good.url);
  // The backup is still asked first and lacks the object, then origin gives it.
  await fetching();
  expect(Buffer.from((await port.readLargeObject(pointer))!)).toEqual(content);
  for (const { url, askers } of [lying, lacking, good]) {
    expect(askers.at(-1)).toBe(`Bearer ${url}`);
  }
  // Git LFS has noted each failure with all variables that it was given.
  const logs = join(git('rev-parse', '--absolute-git-dir'), 'lfs', 'logs');
  // Reading the folder throws if it doesn't exist, so the check can't pass without a folder of
  // logs.
  const noted = readdirSync(logs).map((name) => readFileSync(join(logs, name), 'utf8'));
  expect(noted.join('\n')).not.toContain('Bearer');
});

test('where nobody can sign in to the backup, the next remote is asked', async (context) => {
  context.skip(!canRun('git-lfs'));
  // Throws before any command of Git LFS starts for the backup.
  const authorizationFor = async ({ name }: { readonly name: string }) => {
    if (name === 'backup') throw new Error('Signed out.');
    return undefined;
  };
  const { port, git } = openProject({ authorizationFor });
  await port.initStore();
  await port.setRemote({ name: 'backup', url: (await openRemote()).url });
  // With no further remote, the first error comes out unchanged.
  await expect(port.fetchLargeObjectsByOid([pointer])).rejects.toThrow('Signed out.');
  const good = await openRemote({ bytes: content });
  git('remote', 'add', 'origin', good.url);
  await port.agreeToLargeObjectsFrom(good.url);
  // The backup fails again, but its error is dropped once nothing is missing.
  await port.fetchLargeObjectsByOid([pointer]);
  expect(await port.readLargeObject(pointer)).toBeDefined();
});

test('a remote that is down is asked once for many objects, and not for each', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { port } = openProject();
  await port.initStore();
  const down = await openRemote({ status: 503 });
  await port.setRemote({ name: 'backup', url: down.url });
  // Nine are more than the four lanes, so they are asked for as a batch. Its failure as a whole
  // ends the matter for this remote.
  const pointers = Array.from({ length: 9 }, (_, index) => pointerOf(Buffer.from(`${index}`)));
  await expect(port.fetchLargeObjectsByOid(pointers)).rejects.toThrow('could not supply');
  expect(down.askers.length).toBeLessThan(pointers.length);
});

test('many objects come with one command, and those that are wrong keep back no others', async (context) => {
  context.skip(!canRun('git-lfs'));
  const scans = Array.from({ length: 6 }, (_, index) => Buffer.from(`solid scan ${index}`));
  const pointers = scans.map(pointerOf);
  const { remote, objects, pushObjects } = copyWithoutLargeObjects(
    Object.fromEntries(scans.map((scan, index) => [`${index}.bin`, scan])),
  );
  // Git LFS spreads objects over two levels of folders: abcdef… lies in ab/cd under its full id.
  const fileOf = ({ oid }: typeof pointer) => join(objects, oid.slice(0, 2), oid.slice(2, 4), oid);
  const { port } = openProject();
  await port.initStore();
  await port.setRemote({ name: 'backup', url: `file://${remote}` });
  const [lost, spoilt, ...whole] = pointers;
  rmSync(fileOf(lost!));
  rmSync(fileOf(spoilt!));
  // Of the same length as the true content, one letter differs.
  writeFileSync(fileOf(spoilt!), 'solid scam 1');
  const fetch = async () => {
    const arrived: string[] = [];
    const onLargeObject = (oid: string) => void arrived.push(oid);
    // Settles either way, so what arrived can be compared even when the fetch fails.
    const [outcome] = await Promise.allSettled([
      port.fetchLargeObjectsByOid(pointers, { onLargeObject }),
    ]);
    return { outcome, arrived: arrived.toSorted() };
  };
  const oidsOf = (some: typeof pointers) => some.map(({ oid }) => oid).toSorted();

  // The wrong bytes decide the error, and the lost object goes unmentioned. The other four arrive
  // all the same.
  expect(await fetch()).toMatchObject({
    outcome: { reason: { message: 'A large object arrived with bytes that are not its own.' } },
    arrived: oidsOf(whole),
  });
  expect(await port.readLargeObject(spoilt!)).toBeUndefined();

  rmSync(objects, { recursive: true });
  pushObjects();
  const commands = gitCommandActivity.open();
  const again = await fetch();
  // Four objects are already held, so just two are fetched, singly. The held ones are reported as
  // arrived too, which makes six.
  expect(commands.close().count).toBeLessThan(pointers.length);
  expect(again).toMatchObject({ outcome: { status: 'fulfilled' }, arrived: oidsOf(pointers) });
  for (const [index, one] of pointers.entries()) {
    expect(Buffer.from((await port.readLargeObject(one))!)).toEqual(scans[index]);
  }
});
