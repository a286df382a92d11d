/*
 * Tests how agents' requests are served: reading and writing text files, forms put to the person,
 * and the offer to sign in. The file tests run against a real temporary folder, laid out by
 * openProject with a project, a secret beside it, a published skill and a link that leads out. Its
 * `read` and `write` share one map of known digests, so the order of calls within a test matters.
 * The other tests need no files and compare plain values.
 */
import { mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { InternalAuthority } from '@zorlen/filesystem';
import { expect, onTestFinished, test } from 'vitest';
import { elicitationOf, elicitationResponseOf, supportedProperty } from './elicitation.ts';
import { loginOf } from './login.ts';
import { readSessionTextFile, writeSessionTextFile, type KnownTexts } from './text-files.ts';

async function openProject() {
  // The temporary folder may itself be a link, as on macOS. Resolving it first keeps the paths
  // built here equal to resolved ones.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-requests-')));
  const root = join(folder, 'project');
  await mkdir(join(root, '.qiv/chats/c'), { recursive: true });
  await mkdir(join(folder, 'skills'));
  await writeFile(join(folder, 'secret.txt'), 'secret');
  await writeFile(join(folder, 'skills/SKILL.md'), 'a skill');
  await writeFile(join(root, 'lines.txt'), 'one\ntwo\nthree\nfour');
  // The link leads from inside the project to the folder around it, so `out/secret.txt` looks like
  // a project path and yet names the secret.
  await symlink(folder, join(root, 'out'));
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  authority.admit(root);
  const files = authority.open(root);
  const known: KnownTexts = new Map();
  // The authority is closed before its directory is removed along with the folder.
  onTestFinished(async () => {
    await authority.close();
    await rm(folder, { recursive: true, force: true });
  });
  return {
    folder,
    root,
    read: (path: string, more: object = {}) =>
      readSessionTextFile(root, files, { path, ...more }, [join(folder, 'skills')], known),
    write: (path: string, content: string, ownNotes?: readonly string[]) =>
      writeSessionTextFile(root, files, { path, content }, ownNotes, known),
  };
}

test('a text in which the person has typed since an agent read it is read again before it is replaced', async () => {
  const { root, read, write } = await openProject();
  const lines = join(root, 'lines.txt');
  // This write records the digest of `one`, which the next write compares with what is on the
  // disk.
  await write('lines.txt', 'one'); // perhaps it has read it by a tool of its own
  await writeFile(lines, 'one\nmine');
  // The file now holds `one\nmine`, which is neither the new content nor the text of the recorded
  // digest, so the write is refused and the person's line survives. The refusal also drops the
  // digest; the read below records a new one.
  await expect(write('lines.txt', 'two')).rejects.toThrow('Read it again.');
  expect(await read('lines.txt')).toBe('one\nmine');
  await write('lines.txt', 'two\nmine');
  expect(await readFile(lines, 'utf8')).toBe('two\nmine');
});

const masked = { code: 'WORKSPACE_MASKED_PATH' };

test('agents read and write inside the project, and read the published skills', async () => {
  const { folder, root, read, write } = await openProject();
  // Three ways out of the project: a step to the parent, a link and an absolute path.
  for (const path of ['../secret.txt', 'out/secret.txt', join(folder, 'secret.txt')]) {
    await expect(read(path)).rejects.toMatchObject(masked);
    await expect(write(path, 'mine')).rejects.toMatchObject(masked);
  }
  await expect(read('.qiv/chats/c/events.jsonl')).rejects.toMatchObject(masked);
  await expect(write('.git/config', '')).rejects.toMatchObject(masked);
  await expect(write('.grok/hooks.json', '')).rejects.toThrow('other programs obey what it says');
  await expect(write('CLAUDE.md', '')).rejects.toThrow('other programs obey what it says');
  // The fifth argument of writeSessionTextFile opens a note by its name, and the next line shows
  // that naming one does not open another.
  await write('CLAUDE.md', 'Measures are in inches.', ['CLAUDE.md']);
  await expect(write('AGENTS.md', '', ['CLAUDE.md'])).rejects.toMatchObject(masked);
  await expect(write('sub/HEAD', '')).rejects.toThrow('Git finds by that name what it runs');
  // Reading falls back to the skill roots once the project has refused the path. Writing is given
  // no such roots, so the same path stays refused.
  const skill = join(folder, 'skills/SKILL.md');
  expect(await read(skill)).toBe('a skill');
  await expect(write(skill, 'other')).rejects.toMatchObject(masked);

  await write('new/folder/part.ts', 'export {};');
  expect(await readFile(join(root, 'new/folder/part.ts'), 'utf8')).toBe('export {};');
  // The type of the content is checked before anything is written, so the file still has its lines
  // afterwards.
  await expect(write('lines.txt', undefined as never)).rejects.toThrow('must be a text');
  expect(await read('lines.txt')).toContain('one');
  for (const file of ['qiv.json', 'QIV.json', 'qiv.identity.json']) {
    await expect(write(file, '{}')).rejects.toMatchObject({ code: 'VALIDATION_ERROR' });
  }
});

test('gives the lines that are asked for, and only text of a bounded size', async () => {
  const { root, read } = await openProject();
  for (const [range, lines] of [
    [{}, 'one\ntwo\nthree\nfour'],
    [{ line: 0, limit: 2 }, 'one\ntwo'],
    [{ line: 3 }, 'three\nfour'],
    [{ limit: 0 }, ''],
    [{ line: 2, limit: 1 }, 'two'],
    [{ line: 'x', limit: null }, 'one\ntwo\nthree\nfour'],
  ] as const) {
    expect(await read('lines.txt', range)).toBe(lines);
  }
  // A zero byte near the start, with no byte order mark before it, marks the file as something
  // other than text.
  await writeFile(join(root, 'image'), Buffer.from([1, 0, 2]));
  await expect(read('image')).rejects.toThrow('UTF-8 text only');
  await writeFile(join(root, 'scan.txt'), `first\n${'x'.repeat(17 * 1024 * 1024)}`);
  await expect(read('scan.txt')).rejects.toMatchObject({ code: 'FILE_TOO_LARGE' });
  // The same file of 17 MB can be read in part: the first line feed ends the reading before the
  // size is checked.
  expect(await read('scan.txt', { limit: 1 })).toBe('first');
});

const formOf = (properties: object, required: readonly string[] = []) =>
  elicitationOf(
    {
      mode: 'form',
      sessionId: 's',
      message: 'Tell me',
      requestedSchema: { type: 'object', properties, required: [...required] },
    } as never,
    'ask',
  )!;

test('turns forms into questions, and answers into what the agent asked for', () => {
  expect(supportedProperty({ type: 'string', enum: ['a'], oneOf: [] })).toBe(false);
  expect(supportedProperty({ type: 'array', items: { anyOf: [{ const: 'a' }] } })).toBe(true);
  expect(supportedProperty({ type: 'object' })).toBe(false);

  // This field asks nothing itself. Its metadata ties it to `colours`, so it is missing from the
  // questions below and receives the note on that answer.
  const other = {
    type: 'string',
    _meta: { codex: { role: 'user_note', questionId: 'colours' } },
  };
  const form = formOf({
    width: { type: 'number' },
    hollow: { type: 'boolean' },
    colours: {
      type: 'array',
      items: { anyOf: [{ const: 'r', title: 'Red' }, { const: 5 }] },
      default: ['r'],
    },
    other,
  });
  expect(form.ask.questions.map(({ id }) => id)).toEqual(['width', 'hollow', 'colours']);
  const answer = (questions: object) => elicitationResponseOf(form, { questions } as never);
  // `colours` is left unanswered, so its default `r` is sent, and the note names it by its title,
  // Red.
  expect(answer({ width: { text: '12.5' }, hollow: { choice: 'No' } })).toEqual({
    action: 'accept',
    content: {
      width: 12.5,
      hollow: false,
      colours: ['r'],
      other: 'Red (no reply from the person in time; Qiv adopted the recommended option)',
    },
  });
  // `wide` is no number, so `width` is left out. `Grey` is none of the offered colours and goes to
  // the note field instead.
  const wide = answer({ width: { text: 'wide' }, colours: { text: 'Grey' } });
  expect(wide).toEqual({ action: 'accept', content: { other: 'Grey' } });
  expect(answer({ hollow: { choice: 'Perhaps' } })).toEqual({ action: 'cancel' });

  const optional = formOf({ name: { type: 'string' } });
  // No answer at all cancels, whereas skipping an optional question accepts with empty content.
  // Skipping a required one cancels again.
  expect(elicitationResponseOf(optional, undefined)).toEqual({ action: 'cancel' });
  const skipped = { questions: { name: { skipped: true } } } as const;
  expect(elicitationResponseOf(optional, skipped)).toEqual({ action: 'accept', content: {} });
  const declined = { questions: {}, declined: true };
  expect(elicitationResponseOf(optional, declined)).toEqual({ action: 'decline' });
  const needed = formOf({ name: { type: 'string' } }, ['name']);
  expect(elicitationResponseOf(needed, skipped)).toEqual({ action: 'cancel' });
});

test('names the command that signs in once, and first', () => {
  const adapter = { id: 'x', displayName: 'X', cli: 'x', loginArgs: ['login'] };
  const methods = [
    { id: 'key', name: 'Use a key' },
    { id: 'own', name: 'Sign in', _meta: { 'terminal-auth': { command: 'x', args: ['login'] } } },
  ];
  // A fixed host keeps the expected lines independent of the machine that runs the test.
  const host = { platform: 'linux', executable: '/node' } as const;
  const { authMethods } = loginOf(adapter, methods, host);
  // The metadata of `own` gives `x login`, the same line as the adapter's, so it moves ahead of
  // `key` and no `cli-login` is added.
  expect(authMethods.map(({ id }) => id)).toEqual(['own', 'key']);
  expect(loginOf(adapter, [], host).authMethods).toEqual([
    { id: 'cli-login', name: 'Sign in to X', terminalCommand: 'x login' },
  ]);
});
