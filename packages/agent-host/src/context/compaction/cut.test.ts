/*
 * Checks that keepContext finds a tag with a "<" inside its attribute, though 2.5 million
 * characters of unclosed tags follow.
 */
import { expect, test } from 'vitest';
import type { UserMessage } from '../../contract/messages.ts';
import { keepContext } from './cut.ts';

test('standing instructions are found in a long message that opens other tags and never closes them', () => {
  // The only ">" ends the first tag, so the pattern isn't run on the repeated part.
  const content = `<safety note="below <5 mm"> ${'a <b '.repeat(500_000)}`;
  const stored: UserMessage = { id: 'words', role: 'user', content };
  const shown = { stored, message: { role: 'user', content, timestamp: 0 } } as const;
  expect(keepContext([shown]).tags).toEqual(['<safety note="below <5 mm">']);
});
