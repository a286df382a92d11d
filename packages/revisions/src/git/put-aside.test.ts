/*
 * Checks on real backups which stray files leave the refs and which stay. Listing the refs through
 * the port is what sets the moving off, so most tests write files, call `refs` and then look at
 * both folders. One test pushes instead, to see what Git's own tidying deletes.
 */
import {
  chmodSync,
  cpSync,
  mkdirSync,
  readdirSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, treeOf } from '../fixtures/revisions.ts';

/**
 * Date, time and seven characters, just as the pattern for conflict copies wants them.
 */
const day = '20270101-120000-ABCDEFG';

/** A backup with one branch, and what its refs are for somebody who looks. */
async function openBackup() {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  const backup = join(temporaryFolder(), 'plate.git');
  git('clone', '--quiet', '--bare', folder, backup);
  const head = git('rev-parse', 'main');
  const { port, save } = openProject();
  await port.initStore({ createSetupFiles: false });
  return {
    backup,
    port,
    save,
    head,
    async refs(url = `file://${backup}`) {
      return (await port.listRemoteRefs({ name: 'backup', url })).map(({ name }) => name);
    },
    // Unless told otherwise, the file holds a valid head, as a branch's file does.
    write(path: string, text = `${head}\n`) {
      mkdirSync(dirname(join(backup, path)), { recursive: true });
      writeFileSync(join(backup, path), text);
    },
  };
}

test('what a drive leaves among the refs of a backup is put aside, and everybody’s branches stay', async () => {
  const { backup, head, refs, write } = await openBackup();
  // These resemble a drive's copies but have neither an ASCII blank nor the full date that the
  // pattern asks for.
  const branches = [
    'fix-(conflicted-copy)',
    'main-DESKTOP',
    'main.sync-conflict-notes',
    '設計\u3000案', // Git takes this blank
  ].map((name) => `refs/heads/${name}`);
  for (const ref of branches) write(ref);
  // The first two are caught by their blank, the third by its date.
  const copies = ['main (conflicted copy)', 'fix 2/lid', `v1.sync-conflict-${day}.2`];
  for (const name of copies) write(`refs/heads/${name}`);
  // The carriage return at the end of `Icon` counts as a control character, so the pattern catches
  // it.
  const notes = ['desktop.ini', 'heads/desktop.ini', 'tags/Icon\r'];
  for (const path of notes) write(`refs/${path}`, '[x]');
  expect((await refs()).toSorted()).toEqual([...branches, 'refs/heads/main'].toSorted());
  const aside = join(backup, 'put-aside');
  // Six files become three: the copies all hold the same head and so get the same name, and the
  // two `desktop.ini` also fall together.
  expect(readdirSync(aside).toSorted()).toEqual(['Icon\r', head, 'desktop.ini'].toSorted());

  cpSync(join(aside, head), join(backup, 'refs/heads/found'));
  expect(gitIn(backup)('rev-parse', 'found')).toBe(head);
});

test.each([
  ['for months', 30, []],
  ['for good where it is to delete nothing', 1000, ['gc.pruneExpire=never']],
])('Git keeps the files of a save that was put aside %s', async (_howLong, days, chosen) => {
  const { backup, port, save } = await openBackup();
  const git = gitIn(backup);
  // No ref leads to this object, so Git may delete it once it is old enough.
  const lost = git('hash-object', '-w', '--stdin', { input: 'lost' });
  const then = new Date(Date.now() - days * 24 * 60 * 60 * 1000);
  // Git goes by the file's time. Its default spares such objects for two weeks only, so 30 days
  // would already be too old without a longer term.
  utimesSync(join(backup, 'objects', lost.slice(0, 2), lost.slice(2)), then, then);
  // Each push has Git tidy up, and waits for that.
  const tidying = ['gc.autoPackLimit=1', 'gc.autoDetach=false', 'receive.unpackLimit=1'];
  // Each entry becomes a name and a value: `gc.pruneExpire=never` is split into two arguments.
  for (const setting of [...tidying, ...chosen]) git('config', ...setting.split('='));
  await port.setRemote({ name: 'backup', url: `file://${backup}` });
  for (const name of ['one', 'two', 'three']) {
    await port.updateRef({ name, head: await save(treeOf({ [name]: '' })) });
    await port.push({ remote: 'backup', refs: [{ name: `refs/heads/${name}` }] });
  }
  // Three pushes would leave three packs, so a lower count proves that Git did tidy up and the
  // lost object had its chance to go.
  expect(git('count-objects', '-v')).toMatch(/^packs: [12]$/m); // some versions keep such files in a second one
  expect(git('cat-file', 'blob', lost)).toBe('lost');
});

test('all accounts that share a backup can put files aside', async () => {
  const { backup, refs, write } = await openBackup();
  // A usual umask would take the group's right to write from a new folder, so the mode below has
  // to be copied from `refs`.
  chmodSync(join(backup, 'refs'), 0o775);
  write('refs/heads/desktop.ini', '[x]');
  await refs();
  expect(statSync(join(backup, 'put-aside')).mode & 0o777).toBe(0o775);
});

test('who can put nothing aside still sees the branches', async () => {
  const { refs, write } = await openBackup();
  // A file has the folder's name, so the folder can't be made and the strays stay where they are.
  write('put-aside', 'in the way');
  write('refs/heads/main (conflicted copy)');
  write('refs/heads/desktop.ini', '[x]');
  expect(await refs()).toEqual(['refs/heads/main']);
});

test('no other files of the person’s are put aside', async () => {
  const { backup, refs } = await openBackup();
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  const pictures = join(folder, 'refs');
  mkdirSync(pictures);
  // The blank in the name fits the pattern, so only the place protects this picture.
  writeFileSync(join(pictures, 'my plate.jpg'), '');
  // The search doesn't follow links: for a linked folder, `isDirectory` and `isFile` are both
  // false.
  symlinkSync(pictures, join(backup, 'refs/heads/pictures'));
  // First a project folder whose `refs` is just the person's own, then the backup with the link.
  for (const place of [folder, backup]) {
    expect(await refs(`file://${place}`)).toEqual(['refs/heads/main']);
    expect(readdirSync(pictures)).toEqual(['my plate.jpg']);
  }
});
