/*
 * Checks signing in at a Git host against local servers, from the first refusal to the password
 * being forgotten. The first test connects, is refused, signs in, connects again and saves, then
 * redirects the host to a second server that must hear nothing. The second test puts secrets into
 * the address itself. Both end their disk checks with a grep through the project folder, where
 * status 1 means that no line matched.
 */
import { spawnSync } from 'node:child_process';
import { canRun, eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { openRemoteServer } from '../fixtures/remote-server.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';
import type { HostPasswords } from '../git/passwords.ts';

function passwordsInMemory() {
  const kept = new Map<string, string>();
  const passwords: HostPasswords = {
    find: async (place) => kept.get(place),
    keep: async (place, authorization) => void kept.set(place, authorization),
    forget: async (place) => void kept.delete(place),
  };
  return { kept, passwords };
}

test('a host that wants a password has the project once it was given, and nobody else hears it', async (context) => {
  context.skip(!canRun('git-lfs'));
  // The name ends at the first colon, so the password is “se cret:ü”, with a space, a colon and a
  // letter outside ASCII to carry through intact.
  const server = await openRemoteServer({ password: 'ada:se cret:ü' });
  const stranger = await openRemoteServer({ password: 'eve:x' });
  const { kept, passwords } = passwordsInMemory();
  const warn = () => undefined;
  const project = await openWorkedProject(undefined, { 'a.md': '1\n' }, { passwords, warn });
  const { revisions, ask, folder, git } = project;
  const url = server.urlOf('plate.git');
  const connect = { type: 'connect', kind: 'git', url } as const;
  await ask(connect);
  const refused = { reason: 'signIn', refused: { kind: 'git', url } };
  await eventually(() => expect(revisions.status.remote).toMatchObject(refused));

  const signIn = (password: string) => ask({ type: 'signIn', url, name: 'ada', password });
  const reason = expect.stringContaining('doesn’t take this name with this password');
  expect(await signIn('wrong')).toEqual({ status: 'refused', reason });
  // The wrong password must not reach the store, because it is kept only after the host has
  // accepted it.
  expect(kept.size).toBe(0);
  expect(await signIn('se cret:ü')).toEqual({ status: 'signedIn' });
  project.write('scan.stl', 'solid '.repeat(1_000_000)); // large files have a way of their own
  await project.save();
  await ask(connect);
  await eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));
  expect(server.gitOf('plate.git')('lfs', 'fsck', '--objects', 'main')).toContain('OK');
  expect(server.gitOf('plate.git')('rev-parse', 'main')).toBe(git('rev-parse', 'main'));
  // Each secret becomes a pattern of its own, cut to its last 8 characters: “se cret” has 7 and
  // stays whole, while a kept authorization is searched for by its end.
  const secrets = ['se cret', ...kept.values()].flatMap((secret) => ['-e', secret.slice(-8)]);
  expect(spawnSync('grep', ['-rF', ...secrets, folder]).status).toBe(1); // nothing is found

  // Wherever the host sends somebody on to, the password stays here.
  server.redirect = stranger.origin;
  project.write('a.md', '2\n');
  await project.save();
  await eventually(() => expect(revisions.status.sync).toMatchObject({ reason: 'missing' }));
  // Not even a request without a password may arrive there, so the list has to be empty.
  expect(stranger.requests).toEqual([]);
  expect([...kept.keys()]).toEqual([url]);
  await ask({ type: 'disconnect' });
  await eventually(() => expect(kept.size).toBe(0));
});

test('an address with a password or a token is refused, and kept nowhere', async () => {
  const { ask, folder, revisions } = await openWorkedProject(undefined, { 'a.md': '1\n' });
  for (const secret of ['ada:pass-of-ada', 'ghp_0123456789', 'github_pat_0123456789']) {
    const url = `http://${secret}@127.0.0.1:9/plate.git`;
    await ask({ type: 'connect', kind: 'git', url });
    await eventually(() => expect(revisions.status.remote).toMatchObject({ refused: { url } }));
    expect(JSON.stringify(revisions.status.remote)).toContain('out of the address');
  }
  // Two patterns cover all three secrets, since both tokens end in the same ten digits.
  const secrets = ['-e', 'pass-of-ada', '-e', '0123456789'];
  expect(spawnSync('grep', ['-rF', ...secrets, folder]).status).toBe(1); // nothing is found
});
