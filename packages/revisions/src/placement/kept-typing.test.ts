/*
 * Checks what becomes of typed text when the program is killed before saving it. One session notes
 * edits beside an agent, and its folder is copied twice while it is still open, each copy standing
 * for what a kill leaves. One copy is switched to another branch and the turn ended there, the
 * other loses its chat; each is then opened again to see where the text went.
 */
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';

const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };

/**
 * Neither the tools nor the leaving of a place matter here, so both are stubs.
 */
async function open(folder: string) {
  const revisions = await openHistory(folder, 1_000_000);
  const port = revisions.turns.placement({ open: () => undefined, leave: () => undefined });
  return { revisions, port };
}

/**
 * The list on disk that outlives the program. It holds "[]" when nothing is waiting any more.
 */
const keptIn = (folder: string) => readFileSync(join(folder, '.git/qiv/typed.json'), 'utf8');

test('what was typed before a kill stays on its branch and with its agent, and keys nowhere but in their files', async () => {
  const { folder, git } = createRepository();
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  mkdirSync(join(folder, '.qiv/chats/c'), { recursive: true });
  write('.qiv/chats/c/events.jsonl', '');
  // Two ways to mark a secret: new.key is ignored, and secret.txt has a filter. The text of
  // neither may get into the list.
  write('.gitignore', '/.qiv/chats\n*.key\n');
  write('.gitattributes', 'secret* filter=crypt\n');
  write('part', '1\n2\n3\n');
  git('add', '.');
  git('commit', '--quiet', '--message=Start');
  git('branch', 'other');

  const first = await open(folder);
  await first.port.admit({ requestId: 'a', key });
  for (const path of ['new.key', 'secret.txt', 'part', 'new']) {
    const before = path === 'part' ? '1\n2\n3\n' : null;
    // Only "new.key" starts with "new." and gets the password; plain "new" gets the harmless text.
    const after = path.startsWith('new.') || path === 'secret.txt' ? 'password\n' : '1\n2\nmine\n';
    write(path, after);
    first.revisions.noteTyped({ path, before, after });
  }
  // "new" is noted last, so the list is looked at only after the others had their turn. The
  // closing quote keeps new.key from matching.
  await eventually(() => expect(keptIn(folder)).toContain('"new"'));
  expect(keptIn(folder)).toContain('mine');
  expect(keptIn(folder)).not.toContain('password');

  const copy = () => {
    const left = join(temporaryFolder(), 'project'); // as a kill would leave it now
    cpSync(folder, left, { recursive: true });
    return { left, there: gitIn(left) };
  };
  // Both are taken before the first session closes, since closing would settle what a kill leaves
  // open.
  const [switched, withoutChat] = [copy(), copy()];
  await first.revisions.close();

  const { left, there } = switched;
  there('add', 'part', 'new');
  there('commit', '--quiet', '--message=By hand');
  there('checkout', '--quiet', 'other');
  const second = await open(left);
  // This session has not admitted the turn itself, so it must go by the lease that the first one
  // left.
  await second.port.complete({ requestId: 'c', key, cut: true });
  await second.port.acknowledge({ requestId: 'd', key });
  await second.revisions.close();
  // The text was typed on the first branch, so nothing of it may be committed on this one.
  expect(there('log', '--format=%s', 'other')).toBe('Start');
  expect(keptIn(left).trim()).toBe('[]');

  rmSync(join(withoutChat.left, '.qiv/chats/c'), { recursive: true });
  const third = await open(withoutChat.left);
  third.revisions.noteTyped({ path: 'part', before: '', after: 'late' }); // nobody works there by now
  await third.revisions.close();
  // Without its chat the text is still saved, in one commit for both files, and the late note adds
  // nothing.
  expect(withoutChat.there('log', '--format=%s')).toBe('new, part\nStart');
  expect(keptIn(withoutChat.left).trim()).toBe('[]');
});
