import { expect, test } from 'vitest';
import type { ProviderMessage } from '../../contract/messages.ts';
import { fromProviderMessage } from '../../messages/conversion.ts';
import { MessageIdentities } from '../../messages/identities.ts';
import { personsWords, serializeMessages } from './summarize.ts';

const model = { api: 'anthropic-messages', provider: 'anthropic', id: 'm' } as const;

test('a conversation that is too long to be told keeps what the person said and the newest part', () => {
  const says = (id: string, role: 'user' | 'assistant', text: string): ProviderMessage => {
    return { id, role, content: [{ type: 'text', text }] };
  };
  const history = [
    says('a', 'user', 'The hole stays 5 mm.'),
    says('b', 'assistant', 'x'.repeat(500)),
    says('c', 'assistant', 'I am nearly done.'),
  ];
  const shown = history.map((stored) => {
    return { stored, message: fromProviderMessage(stored, model, new MessageIdentities())! };
  });
  expect(serializeMessages(shown, 200).split('\n\n')).toEqual([
    '[User]: The hole stays 5 mm.',
    '[A part is left out.]',
    '[Assistant]: I am nearly done.',
  ]);
  expect(personsWords(shown)).toContain('The hole stays 5 mm.');
});
