/*
 * Checks that files under a Git filter are never stored unencrypted when the project saves. The
 * person's own Git commits them through the filter, while the project saves everything else and
 * reports them as unsaved. The tests then change the rules by switching branches, restoring,
 * undoing and checking out, and search the object store for the plain text after these steps.
 */
import { cpSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createRepository, gitIn, projectFolder } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

test('what a filter encrypts is saved by nobody but the person’s own Git', async () => {
  const { folder, git } = createRepository();
  // Clean runs on the way into Git and smudge on the way out. Base64 is enough here, because the
  // stored text no longer contains the word "password".
  git('config', 'filter.crypt.clean', 'base64');
  git('config', 'filter.crypt.smudge', 'base64 -d');
  const project = await openWorkedProject(folder, { 'a.scad': 'cube(1);' });
  const { write, read, save, revisions } = project;
  await save();
  const start = git('rev-parse', 'HEAD');
  write('.gitattributes', 'secret* filter=crypt\n');
  await save();
  write('secret.txt', 'password 1');
  git('add', '.');
  git('commit', '--quiet', '--message=A secret');
  const encrypted = git('rev-parse', 'HEAD:secret.txt');
  const expectSecret = (text: string, step: string) => {
    expect(read('secret.txt'), step).toBe(text);
    // This lists all objects, also those that no commit refers to, so a plain copy that was
    // written and then dropped would be found too.
    const objects = git('cat-file', '--batch-all-objects', '--batch');
    expect(objects, step).not.toContain('password');
    expect(revisions.status.unsaved, step).toMatchObject({ reason: 'filter' });
  };

  write('secret.txt', 'password 2');
  write('secret-new.txt', 'password 3');
  write('a.scad', 'cube(2);');
  expect(await save()).toMatchObject({ status: 'saved' });
  // The commit keeps the encrypted blob of password 1, although the file in the folder says
  // password 2 by now.
  expect(git('ls-tree', '-r', 'HEAD')).toContain(`${encrypted}\tsecret.txt`);
  expect(git('ls-files')).not.toContain('secret-new.txt');
  expectSecret('password 2', 'after a save');

  await project.verb('createBranch', 'side');
  // The person's Git applies the filter, so password 2 gets into the history in its encrypted
  // form.
  git('add', 'secret.txt');
  git('commit', '--quiet', '--message=Another secret');
  await save();
  for (const branch of ['side', 'main']) {
    expect(await project.verb('switch', branch)).toMatchObject({ type: 'toast.branch' });
    write('a.scad', `cube(${branch.length});`);
    await save();
    expectSecret('password 2', `on ${branch}`);
  }

  const restored = { type: 'toast.restored' };
  // The start is older than .gitattributes, so the rule is gone from the folder while the secrets
  // are still there.
  expect(await project.do({ type: 'restore', revisionId: start })).toMatchObject(restored);
  await save();
  write('a.scad', 'cube(3);');
  write('secret.txt', 'password 4');
  await save();
  expectSecret('password 4', 'after a return to before the filter');
  expect(git('ls-files')).not.toContain('secret');
  expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  await save();
  expectSecret('password 4', 'after the undo');
  // With the rule back, secret.txt is tracked again as well, and the folder still has password 4.
  expect(git('ls-files')).toContain('secret.txt');

  // Who takes the filter away wants the file saved as it is.
  write('.gitattributes', '');
  await save();
  await save();
  expect(git('show', 'HEAD:secret.txt')).toBe(readFileSync(join(folder, 'secret.txt'), 'utf8'));
  expect(revisions.status.unsaved).toBeUndefined();
});

test.each(['', ' and everything ended'])(
  'a new secret stays out where Git has taken its rules away at once%s',
  async (isKilled) => {
    const { folder, git } = createRepository();
    let project = await openWorkedProject(folder, { 'a.scad': 'cube(1);' });
    await project.save();
    // Branched off before the rule exists, so that checking it out takes .gitattributes away.
    git('branch', 'plain');
    project.write('.gitattributes', 'secret* filter=crypt\n');
    project.write('secret.txt', 'password 1');
    await project.save();
    project.write('secret-new.txt', 'password 2');
    // The new secret is untracked, so it stays in the folder while the rule that covered it
    // disappears.
    git('checkout', '--quiet', 'plain');
    if (isKilled) {
      const left = projectFolder();
      // The copy is taken while the project is still open, so it looks like a folder whose program
      // ended without closing it.
      cpSync(folder, left, { recursive: true });
      project = await openWorkedProject(left);
    }
    project.write('a.scad', 'cube(2);');
    await project.save();
    const own = gitIn(project.folder);
    expect(own('show', 'HEAD:a.scad')).toBe('cube(2);');
    expect(own('cat-file', '--batch-all-objects', '--batch')).not.toContain('password');
    // The name matches secret*, but the file was made after the rule had gone, so it is saved like
    // any other.
    project.write('secretary.scad', 'cube(3);'); // here, the name means nothing
    await project.save();
    expect(own('show', 'HEAD:secretary.scad')).toBe('cube(3);');
  },
);
