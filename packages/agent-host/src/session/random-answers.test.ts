// Models answer with any number of calls of any size. A few megabytes of answer may not fill the disk.

import { createRandom, trialSeeds } from '@zorlen/core/testing';
import type { Reply } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import { providerKinds } from '../gateway/fixtures/ask.ts';
import { openAgent } from './fixtures/open-agent.ts';

const SMALL = 200_000; // characters that a chat may take for any answer

/** Short calls and long ones, with texts between them. */
function randomReply(random: (end: number) => number): Reply {
  const count = 1 + random([4, 40, 200, 2000][random(4)]!);
  const characters = random(Math.min(30_000, Math.ceil(4_000_000 / count)));
  const call = () => {
    const length = random(3) === 0 ? random(characters + 1) : characters;
    return { name: 'read_file', input: { targetFile: 'x'.repeat(length) } };
  };
  return {
    ...(random(2) === 0 && { thinking: 'Hm. '.repeat(random(5000)) }),
    ...(random(2) === 0 && { text: 'I look. '.repeat(1 + random(5000)) }),
    calls: Array.from({ length: count }, call),
  };
}

test.each(trialSeeds(1, 2, 3))(
  'a chat grows by a few times the answer at most (%i)',
  async (seed) => {
    const random = createRandom(seed * 104_729);
    for (const providerKind of providerKinds) {
      const reply = randomReply(random);
      const replies = [reply];
      const agent = await openAgent({
        rules: [() => replies.pop() ?? { text: 'Well.' }],
        providerKind,
      });
      await agent.say('first', 'Go.');
      await agent.ended('first');
      const answered = JSON.stringify(reply).length;
      expect(agent.storage.text.length).toBeLessThan(SMALL + 6 * answered);

      await agent.say('second', 'Once more.');
      expect(await agent.ended('second')).toMatchObject({ state: 'completed' });
    }
  },
);
