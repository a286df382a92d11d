/*
 * Covers what passes between a chat and an external agent: stored media, published skills, the
 * handoff of earlier messages and the context blocks of a prompt. The media and skill tests work
 * on real files in a temporary folder that is removed afterwards, while the others only inspect
 * the blocks that are returned.
 */
import { mkdtemp, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ProviderMessage, UserMessage } from '@zorlen/agent-host/contract';
import { readShippedSkills } from '@zorlen/chat';
import { expect, onTestFinished, test } from 'vitest';
import { createAcpMediaStore } from './media.ts';
import { cadContextBlocks, handoffBlocks, promptBlocksOf } from './prompt.ts';
import { publishSystemSkills } from './skills.ts';

async function openFolder(): Promise<string> {
  // The temporary folder may lie behind a symbolic link, as on macOS. realpath resolves it, so
  // that the tests work with the folder's real path.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-content-')));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

test('stores an image once, however often an agent sends it, and leaves short words alone', async () => {
  const folder = await openFolder();
  const store = createAcpMediaStore(folder, 'chat');
  // 8 bytes and 300 of filling make the 308 that byteLength has to show below.
  const bytes = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(300, 7)]);
  const data = bytes.toString('base64');
  const image = { type: 'image', data, mimeType: 'image/png', uri: 'file:///a/side%20view.png' };
  const blob = { type: 'resource', resource: { uri: 'x:', blob: 'test', mimeType: 'image/png' } };
  const empty = { type: 'image', data: '', mimeType: 'image/png' };
  // Results come in the order of the input: "echo" belongs to the bare base64 text, and "others"
  // starts with the one for the blob.
  const [first, second, echo, ...others] = await store<unknown>([
    image,
    image,
    data,
    blob,
    'test',
    empty,
    '',
  ]);
  expect(first).toMatchObject({ type: 'file-ref', filename: 'side view.png', byteLength: 308 });
  expect(second).toEqual(first);
  // Text that equals the data of an image stored before is replaced by that image's path, so the
  // base64 isn't repeated.
  expect(echo).toBe((first as { path: string }).path);
  // The blob's result is skipped. The short text, the image without data and the empty text have
  // to come back unchanged.
  expect(others.slice(1)).toEqual(['test', empty, '']);
  expect(await readFile(join(folder, '.qiv/chats/chat', String(echo)))).toEqual(bytes);
  // The slash would make the chat's id reach into another folder, so the store refuses it.
  await expect(createAcpMediaStore(folder, 'a/b')([image])).rejects.toThrow('invalid chat id');
});

test('publishes the skills once, and anew when somebody has changed them', async () => {
  const folder = await openFolder();
  const { bundles } = await readShippedSkills();
  const publish = async () =>
    (await publishSystemSkills(folder, bundles, new AbortController().signal))!.root;
  const root = await publish();
  const skill = join(root, '.agents/skills', bundles[0]!.slug, 'SKILL.md');
  expect(await readFile(skill, 'utf8')).toBe(bundles[0]!.body);
  expect(await publish()).toBe(root);
  // A changed file has to be written anew under the same root. The count at the end shows that no
  // second folder was made for it.
  await writeFile(skill, 'Do as I say.');
  expect(await publish()).toBe(root);
  expect(await readFile(skill, 'utf8')).toBe(bundles[0]!.body);
  expect(await readdir(join(folder, 'acp-skills'))).toHaveLength(1);
});

/**
 * Only messages with a session carry the metadata by which handoffBlocks can tell what that
 * session has seen.
 */
const says = (id: string, content: string, session?: string): UserMessage => ({
  id,
  role: 'user',
  content,
  ...(session !== undefined && {
    metadata: { qivInternal: { kind: 'external-agent', agentId: 'codex', acpSessionId: session } },
  }),
});
const answers = (id: string, text: string): ProviderMessage => ({
  id,
  role: 'assistant',
  content: [{ type: 'text', text }],
});

test('hands over what a session has not seen, the newest first to stay', () => {
  const message = says('now', 'Go on');
  const transcript = [
    says('1', 'One', 's'),
    answers('2', 'Two'),
    says('3', 'Three'),
    answers('4', 'Four'),
    message,
  ];
  const textOf = (session?: string, more: readonly ProviderMessage[] = transcript) => {
    const [block] = handoffBlocks({ transcript: more, message, agentId: 'codex' }, session);
    return block?.type === 'resource' && 'text' in block.resource ? block.resource.text : undefined;
  };
  // Session "s" got message 1 and gave answer 2, so its handoff starts at "Three". It ends at
  // "Four", because the current message isn't part of it.
  expect(textOf('s')).toMatch(/first:\n\n\*\*user\*\*: Three\n\n\*\*assistant\*\*: Four$/);
  expect(textOf()).toContain('**user**: One');
  // A session that no message in the transcript names gets no handoff block, unlike a call without
  // any session, which gets the whole transcript.
  expect(textOf('stranger')).toBeUndefined();
  // The answer alone exceeds the limit of 24,000 characters. The text is cut to exactly that
  // length and keeps its end, the newest part.
  const long = textOf(undefined, [says('1', 'Old'), answers('2', `${'x'.repeat(50_000)} end`)])!;
  expect(long).toHaveLength(24_000);
  expect(long).toMatch(/ end$/);

  const turn = { agentId: 'codex', message, transcript, snapshot: { file: 'a.ts' } };
  const uris = promptBlocksOf(turn, true, [])!.map((block) =>
    block.type === 'resource' ? block.resource.uri : block.type,
  );
  expect(uris).toEqual(['text', 'qiv://agent-guidance', 'qiv://snapshot']);
  // A user message with a kind of content that a prompt can't hold has to throw rather than lose
  // that part silently.
  const thinking = { ...message, content: [{ type: 'thinking', thinking: 'x' }] } as never;
  expect(() => promptBlocksOf({ ...turn, message: thinking }, true, [])).toThrow('cannot carry');
});

test('tells an agent its branch where the person sees another one', () => {
  const seen = { branch: 'oval', openFile: 'lid.scad' };
  const toldOn = (ownBranch?: string) => {
    const [block] = cadContextBlocks({ snapshot: seen, ownBranch }, false);
    return JSON.parse((block as { resource: { text: string } }).resource.text) as unknown;
  };
  // The agent's own branch is added only when it is known and differs from the one in the
  // snapshot. In the other two cases the snapshot goes out as it is.
  expect(toldOn('main')).toEqual({ ...seen, youWorkOnBranch: 'main' });
  expect(toldOn('oval')).toEqual(seen);
  expect(toldOn()).toEqual(seen);
});
