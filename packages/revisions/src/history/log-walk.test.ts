/*
 * Feeds small graphs, written as text, to the log walk and compares the joined ids with the
 * expected order. graphOf builds an in-memory reader that also records every id it is asked for,
 * so the table checks the order of the result while the last test checks how much was read.
 */
import { expect, test } from 'vitest';
import { walkRevisionLog } from './log-walk.ts';

/** "c:a,b@5" is revision c with the parents a and b, committed at 5. Without a time, the place in the list counts. */
function graphOf(text: string) {
  const nodes = new Map(
    text.split(' ').map((word, index) => {
      // A parent that has no word of its own gets no node, so the reader returns undefined for it.
      // In "b:a c:b" that makes a the revision that a shallow clone lacks.
      const [, id, parents, seconds] = /^(\w+)(?::([\w,]+))?(?:@(\d+))?$/.exec(word)!;
      const node = {
        parents: parents?.split(',') ?? [],
        seconds: Number(seconds ?? index),
        entry: id!,
      };
      return [id!, node];
    }),
  );
  const reads: string[] = [];
  const read = async (id: string) => {
    reads.push(id);
    return nodes.get(id);
  };
  return { read, reads };
}

test.each([
  ['a line, newest first', 'a b:a c:b', 'c', undefined, 'cba'],
  [
    'a merge: its first line, then the other, then what both came from',
    'r a:r b:r c:a d:b m:c,d',
    'm',
    undefined,
    'mcadbr',
  ],
  ['from the first head on, whatever the times say', 'r a:r b:r', 'ab', undefined, 'abr'],
  ['a head in the history of another waits for it', 'r a:r b:a', 'ab', undefined, 'bar'],
  ['only as many as asked', 'a b:a c:b', 'c', 2, 'cb'],
  ['a limit, with the common revision behind both lines', 'r a:r b:r m:a,b', 'm', 4, 'mabr'],
  [
    'the parent first where a clock was wrong and a limit keeps from looking',
    'r@5 a:r@6 b:r@1 m:a,b@7',
    'm',
    4,
    'marb',
  ],
  [
    'all children first without a limit, also with wrong clocks',
    'r@5 a:r@6 b:r@1 m:a,b@7',
    'm',
    undefined,
    'mabr',
  ],
  ['what the store has of a shallow clone', 'b:a c:b', 'c', undefined, 'cb'],
  ['nothing for no heads', 'a', '', undefined, ''],
])('lists %s', async (_name, graph, heads, limit, expected) => {
  // The spread makes one head of each character: "ab" starts from a and b, and an empty text from
  // no head.
  const entries = await walkRevisionLog([...heads], graphOf(graph).read, limit);
  expect(entries.join('')).toBe(expected);
});

test('reads no more of a long history than it has to', async () => {
  const words = Array.from({ length: 1000 }, (_, index) =>
    index ? `r${index}:r${index - 1}` : 'r0',
  );
  const { read, reads } = graphOf(words.join(' '));
  await walkRevisionLog(['r999'], read, 10);
  // Ten listed revisions take eleven reads here: the head, then one parent after each that is
  // listed.
  expect(reads.length).toBeLessThan(15);
});
