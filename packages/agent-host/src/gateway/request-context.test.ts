import { expect, test } from 'vitest';
import type { AssistantMessage, ProviderMessage } from '../contract/messages.ts';
import { asked } from './fixtures/ask.ts';
import { gatewayModelFor } from './model-record.ts';
import { gatewayContextFor } from './request-context.ts';

const call = (id: string) => ({ type: 'toolCall', id, name: 'look', arguments: {} }) as const;
const output = (toolCallId: string, toolName = 'look'): ProviderMessage => ({
  id: `result of ${toolCallId}`,
  role: 'tool-output',
  toolCallId,
  toolName,
  content: 'seen',
});
const answer = (content: AssistantMessage['content'], metadata: object = {}): AssistantMessage => {
  const model = { api: 'anthropic-messages', provider: 'anthropic', model: 'm' };
  return { id: 'answer', role: 'assistant', content, metadata: { ...model, ...metadata } };
};

function sent(messages: readonly ProviderMessage[]) {
  const request = asked({ messages });
  const model = gatewayModelFor({ request, transport: { baseUrl: 'http://localhost' } });
  return gatewayContextFor(request, model).context.messages;
}

test('an answer that was cut off is sent up to its last call that has a result', () => {
  const cut = answer([call('a'), call('b'), { type: 'text', text: 'And' }, call('c'), call('d')], {
    stopReason: 'aborted',
  });
  expect(sent([cut, output('a'), output('b', 'another tool'), output('c')])[0]).toMatchObject({
    content: [{ id: 'a' }, { text: 'And' }, { id: 'c' }],
    stopReason: 'toolUse',
  });
  const [unanswered] = sent([cut, ...asked().messages, output('a')]);
  expect(unanswered).toMatchObject({ stopReason: 'aborted' });
});

test('thoughts of another model are told as words, and sealed ones are left out', () => {
  const thoughts: AssistantMessage['content'] = [
    { type: 'thinking', thinking: 'Hm.' },
    { type: 'thinking', thinking: 'Sealed', redacted: true },
    { type: 'text', text: 'Yes.' },
  ];
  expect(sent([answer(thoughts)])[0]!.content).toEqual(thoughts);
  expect(sent([answer(thoughts, { model: 'other' })])[0]!.content).toEqual([
    { type: 'text', text: 'Hm.' },
    { type: 'text', text: 'Yes.' },
  ]);
});

test('the model sees the pictures of a screenshot', () => {
  const content = { images: [{ view: 'top', dataUrl: 'data:image/png;base64,AAAA' }] };
  const [result] = sent([{ ...output('a', 'screenshot'), content } as ProviderMessage]);
  expect(result!.content).toMatchObject([{ type: 'text' }, { type: 'image', data: 'AAAA' }]);
});

test('the model is told how much a file has changed, and not its whole texts', () => {
  const revision = { path: 'a.ts', digest: 'sha256:1' };
  const diffStats = {
    linesAdded: 2,
    linesRemoved: 1,
    originalContent: 'old',
    modifiedContent: 'new',
  };
  const content = { success: true, message: 'Done', revision, diffStats };
  const counts = { linesAdded: 2, linesRemoved: 1 };
  for (const [toolName, told] of [
    ['create_file', { message: 'Done', diffStats: counts, revision }],
    ['edit_file', { diffStats: counts, revision }],
    ['look', content],
  ] as const) {
    const [result] = sent([{ ...output('a', toolName), content } as ProviderMessage]);
    expect(result!.content).toEqual([{ type: 'text', text: JSON.stringify(told) }]);
  }
});
