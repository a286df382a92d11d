/*
 * Checks what of a conversation survives into a summary: the parts that are told, the person's
 * words and the lists of files. Stored messages are first converted to the loop's form, since the
 * code under test reads both. No model is asked.
 */
import { expect, test } from 'vitest';
import type { ProviderMessage } from '../../contract/messages.ts';
import { fromProviderMessage } from '../../messages/conversion.ts';
import { MessageIdentities } from '../../messages/identities.ts';
import { fileLists, personsWords, serializeMessages } from './summarize.ts';

const model = { api: 'anthropic-messages', provider: 'anthropic', id: 'm' } as const;

const shownOf = (history: readonly ProviderMessage[]) =>
  history.map((stored) => {
    return { stored, message: fromProviderMessage(stored, model, new MessageIdentities())! };
  });

test('a conversation that is too long to be told keeps what the person said and the newest part', () => {
  const says = (id: string, text: string): ProviderMessage => {
    return { id, role: 'assistant', content: [{ type: 'text', text }] };
  };
  const photo = { type: 'image', mimeType: 'image/jpeg', data: '/9j/' } as const;
  const history: ProviderMessage[] = [
    { id: 'a', role: 'user', content: [{ type: 'text', text: 'The hole stays 5 mm.' }, photo] },
    says('b', 'x'.repeat(500)),
    says('c', 'I am nearly done.'),
  ];
  const shown = shownOf(history);
  // The person's part has 38 characters and may leave no less than 100 of the 200, so it is told
  // first and 162 are left. The newest answer takes 30. The 513 characters of the middle one don't
  // fit into the remaining 132.
  expect(serializeMessages(shown, 200).split('\n\n')).toEqual([
    '[User]: The hole stays 5 mm.\n[picture]',
    '[A part is left out.]',
    '[Assistant]: I am nearly done.',
  ]);
  expect(personsWords(shown)).toContain('The hole stays 5 mm.');
});

test('the files of a summary are those that were read and written, not those that could not be', () => {
  const calls = [
    ['read_file', 'plate.ts'],
    ['read_file', 'gone.ts', true],
    ['create_file', 'lid.ts'],
    ['create_file', '../evil.txt', true],
    ['edit_file', 'plate.ts'],
  ] as const;
  const history = calls.flatMap(([name, targetFile, isError = false], index): ProviderMessage[] => {
    const [id, result] = [`call ${index}`, `result ${index}`];
    const content = [{ type: 'toolCall', id, name, arguments: { targetFile } } as const];
    return [
      { id: `answer ${index}`, role: 'assistant', content },
      { id: result, role: 'tool-output', toolCallId: id, toolName: name, content: {}, isError },
    ];
  });
  const earlier = '<read-files>\narm.ts\n</read-files>';
  // plate.ts was read and then edited, so it stands only among the modified files. arm.ts comes
  // from the earlier summary.
  expect(fileLists(shownOf(history), earlier)).toBe(
    '<read-files>\narm.ts\n</read-files>\n<modified-files>\nlid.ts\nplate.ts\n</modified-files>',
  );
});

test('a summary that repeats the beginning of a section without an end names no files', () => {
  // The start is found at 0 and the end nowhere, which gives no paths.
  expect(fileLists([], '<read-files>\n'.repeat(200_000))).toBe('');
});
