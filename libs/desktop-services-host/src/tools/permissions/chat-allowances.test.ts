/*
 * Checks which access the noted answers of a chat cover later. A helper builds an approved shell
 * answer whose parts a test can override. The table compares wanted access with two answers noted
 * one after the other, and the last test varies the answer first and then the chat and project.
 */
import type { ApprovalAnswer } from '@zorlen/chat/contract';
import { expect, test } from 'vitest';
import { createChatAllowances, type WantedAccess } from './chat-allowances.ts';

const nothing: WantedAccess = { read: [], write: [], domains: [] };
const chat = { projectRoot: '/p', chatId: 'c' };

/**
 * The resolution is spread last, so even an undefined optionId replaces the approved one.
 */
function answer(access: Partial<WantedAccess>, resolution: object = {}): ApprovalAnswer {
  const approved = { interruptId: 'i', outcome: 'approved', optionId: 'allow-in-chat' } as const;
  return {
    chatId: 'c',
    toolName: 'shell',
    payload: { access: { ...nothing, ...access } },
    resolution: { ...approved, ...resolution },
  };
}

// A shared prefix isn't enough: '/letters-2' lies outside '/letters'. A folder allowed for writing
// may also be read. The wildcard matches names that end in '.example.org', which takes in
// '*.files.example.org' but not 'example.org' itself.
test.each<[Partial<WantedAccess>, boolean]>([
  [{ read: ['/letters'] }, true],
  [{ read: ['/letters/2026'], domains: ['example.com'] }, true],
  [{ read: ['/letters-2'] }, false],
  [{ read: ['/'] }, false],
  [{ write: ['/letters'] }, false],
  [{ read: ['/drafts'], write: ['/drafts/a'] }, true],
  [{ domains: ['files.example.org', '*.files.example.org'] }, true],
  [{ domains: ['example.org'] }, false],
  [{ domains: ['api.example.com'] }, false],
  [{ domains: ['example.com', 'example.net'] }, false],
  [{ read: ['/letters'], domains: ['example.net'] }, false], // each was allowed, but not together
])('of what a chat was allowed, %o is covered: %s', async (wanted, isCovered) => {
  const allowances = createChatAllowances();
  const domains = ['example.com', '*.example.org'];
  await allowances.note('/p', answer({ read: ['/letters'], write: ['/drafts'], domains }));
  // Noted apart from the first answer, so '/letters' together with 'example.net' finds no single
  // answer that holds both.
  await allowances.note('/p', answer({ domains: ['example.net'] }));
  expect(allowances.cover(chat, { ...nothing, ...wanted })).toBe(isCovered);
});

test('only the answer for the chat counts, and only there', async () => {
  const allowances = createChatAllowances();
  const wanted = { ...nothing, domains: ['example.com'] };
  await allowances.note('/p', answer(wanted, { optionId: undefined }));
  await allowances.note('/p', answer(wanted, { outcome: 'denied' }));
  await allowances.note('/p', { ...answer(wanted), toolName: 'create_file' });
  expect(allowances.cover(chat, wanted)).toBe(false);
  await allowances.note('/p', answer(wanted));
  expect(allowances.cover(chat, wanted)).toBe(true);
  expect(allowances.cover({ ...chat, chatId: 'd' }, wanted)).toBe(false);
  expect(allowances.cover({ ...chat, projectRoot: '/copy of p' }, wanted)).toBe(false);
});
