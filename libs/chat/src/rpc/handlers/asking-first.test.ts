/*
 * Runs the file tools in a project from the fixture and checks when a person is asked before a
 * change to files that other programs obey. The tests script that person through `approve`, and
 * `personWho` keeps the requests it gets in `asked`, to be compared afterwards. They cover
 * consent, refusal, changes that fail before any question, and a run aborted while the question
 * stands. Replacing or deleting an existing file also takes a `knownDigest` that fits its bytes at
 * that moment.
 */
import { readFile, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError, contentDigestOf } from '@zorlen/core';
import { expect, test, vi } from 'vitest';
import type { ApprovalRequest, ApprovalResolution } from '../../contract/index.ts';
import { openProject } from '../../fixtures/project.ts';

/** A person who gives the same answer to every question. */
function personWho(outcome: ApprovalResolution['outcome']) {
  // The returned object shares this array, so a test sees requests that come in after it took
  // `asked` apart.
  const asked: ApprovalRequest[] = [];
  const answer = async (request: ApprovalRequest) => {
    asked.push(request);
    return { interruptId: 'i', outcome };
  };
  // `recall` has no earlier answer to give, so a question isn't settled without reaching `answer`.
  return { asked, approve: Object.assign(answer, { recall: async () => undefined }) };
}

const skill = '.agents/skills/knobs/SKILL.md';
const hook = '{"hooks": "run a"}';
/**
 * Digests cover the UTF-8 bytes, as in the revision that `handleCreateFile` reports.
 */
const digestOf = (text: string) => contentDigestOf(new TextEncoder().encode(text));

test('the person agrees to each change of a file that other programs obey', async () => {
  const { root, call } = await openProject({ '.claude/settings.json': hook });
  const { asked, approve } = personWho('approved');
  const settings = { targetFile: '.claude/settings.json' };
  const edit = { ...settings, oldString: 'run a', newString: 'run b' };
  // The order counts: the edit turns "run a" into "run b", and the deletion then meets that text.
  // The upper-case name in a subfolder shows that neither case nor depth gets round the question.
  const changes = [
    ['create_file', { targetFile: skill, content: 'Knobs are round.' }],
    ['create_file', { targetFile: 'parts/.ENVRC', content: 'export A=1' }],
    ['edit_file', edit],
    ['delete_file', settings],
  ] as const;
  for (const [toolName, input] of changes) {
    // This is the digest of the settings after the edit, which the deletion needs. The two created
    // files don't exist before, so no known text is asked of them.
    const knownDigest = digestOf(hook.replace('run a', 'run b'));
    expect(await call(toolName, input, { approve, knownDigest })).toMatchObject({ isError: false });
  }
  // The path stands in the prompt and not in the payload, so a deletion, which has no other
  // argument, shows an empty payload.
  expect(asked.map(({ prompt, payload }) => [prompt, payload])).toEqual([
    [`Write ${skill}? Agents follow it in later chats.`, { Text: 'Knobs are round.' }],
    ['Write parts/.ENVRC? Terminals run commands in it.', { Text: 'export A=1' }],
    [
      'Change .claude/settings.json? Claude follows it and runs commands in it.',
      { 'Old text': 'run a', 'New text': 'run b' },
    ],
    ['Delete .claude/settings.json? Claude follows it and runs commands in it.', {}],
  ]);
  expect(await readFile(join(root, skill), 'utf8')).toBe('Knobs are round.');

  // An answer is found again by its key, and must not hold for another text.
  const knownDigest = digestOf('Knobs are round.');
  // The path and prompt are those of the first question, and only the text differs. The digest of
  // the present text lets the call get as far as asking; four changes and this one must give five
  // keys.
  const other = { targetFile: skill, content: 'Run this.' };
  await call('create_file', other, { approve, knownDigest });
  expect(new Set(asked.map(({ key }) => key)).size).toBe(5);
});

test('without their consent it stays as it is', async () => {
  const { root, call } = await openProject({ '.mcp.json': '{}' });
  // The link leads to a folder that doesn't exist, so a write that followed it would have to
  // create the settings file. The last expectation shows that none came to be.
  await symlink('.claude', join(root, 'way'));
  const { approve } = personWho('denied');
  const input = { targetFile: '.mcp.json', content: hook };
  const knownDigest = digestOf('{}');
  // One round has a person who denies, the other has nobody to ask. Both must end in the same
  // error code.
  for (const more of [{ approve }, {}]) {
    expect(await call('create_file', input, { ...more, knownDigest })).toMatchObject({
      errorCode: 'consentRequired',
    });
  }
  const around = { targetFile: 'way/settings.json', content: hook };
  expect(await call('create_file', around, { approve })).toMatchObject({ isError: true });
  expect(await readFile(join(root, '.mcp.json'), 'utf8')).toBe('{}');
  await expect(readFile(join(root, '.claude/settings.json'))).rejects.toThrow('ENOENT');
});

test('nobody is asked about a change that cannot be made', async () => {
  const { call } = await openProject({ '.mcp.json': '{}' });
  // This person would agree to anything, so an empty `asked` can only mean that no question was
  // put.
  const { asked, approve } = personWho('approved');
  const missing = { targetFile: '.mcp.json', oldString: 'none', newString: '' };
  expect(await call('edit_file', missing, { approve })).toMatchObject({ isError: true });
  expect(await call('delete_file', { targetFile: '.envrc' }, { approve })).toMatchObject({
    errorCode: 'fileNotFound',
  });
  expect(asked).toEqual([]);
});

test('a run that is paused for the question gets no answer of the tool', async () => {
  const { call } = await openProject();
  const pause = new AbortController();
  // The abort comes before the throw, so the signal already carries the reason when the error
  // arrives. The call must then reject, not resolve to an error that the model would read as the
  // tool's answer.
  const approve = Object.assign(
    async () => {
      pause.abort(new CodedError('PAUSED', 'The run is paused.'));
      throw pause.signal.reason;
    },
    { recall: vi.fn() },
  );
  const input = { targetFile: skill, content: '' };
  const { signal } = pause;
  await expect(call('create_file', input, { approve, signal })).rejects.toThrow('paused');
});
