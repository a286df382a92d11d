/*
 * Checks when a subscription begins and ends, who receives what is published, and what becomes of
 * a subscriber that stops reading. `open` notes each claim on a chat in `owned`, so an empty list
 * shows that the subscriptions have given theirs back.
 */
import { expect, test } from 'vitest';
import { FanOut } from './fan-out.ts';

interface Event {
  readonly chatId: string;
  readonly text: string;
}

function open() {
  const owned: string[] = [];
  const fanOut = new FanOut<Event>((chatId) => {
    owned.push(chatId);
    // Takes out a single entry, so two subscriptions to one chat count separately.
    return () => owned.splice(owned.indexOf(chatId), 1);
  });
  const say = (chatId: string, text = '') => fanOut.publish({ chatId, text });
  const leaving = new AbortController();
  return {
    fanOut,
    owned,
    say,
    leaving,
    subscribe: (id: string) => fanOut.subscribe(id, leaving.signal),
  };
}

test('who follows a chat hears what is said in it from then on, until they leave', async () => {
  const { fanOut, owned, say, leaving, subscribe } = open();
  const [a, b] = [subscribe('a'), subscribe('b')];
  say('a', 'too early');
  // The generator's body first runs at `next`, which registers the subscription before it returns.
  // That is why "too early" reached nobody.
  const [first, other] = [a.next(), b.next()];
  say('a', 'one');
  expect(await first).toEqual({ done: false, value: { chatId: 'a', text: 'one' } });
  say('b', 'two');
  expect((await other).value).toMatchObject({ text: 'two' });
  expect(owned).toEqual(['a', 'b']);

  await a.return();
  leaving.abort();
  expect(await b.next()).toEqual({ done: true, value: undefined });
  expect(owned).toEqual([]);
  fanOut.close();
  expect(await fanOut.subscribe('a', new AbortController().signal).next()).toMatchObject({
    done: true,
  });
});

test('who is too slow is dropped, and holds nobody up', async () => {
  const { owned, say, subscribe } = open();
  const [slow, quick] = [subscribe('a'), subscribe('a')];
  const begun = slow.next();
  // `push` still accepts an event when 1025 are waiting, so 1026 can wait. The first goes to
  // `begun`, 2 to 1027 fill the queue, and 1028 gets the subscriber dropped.
  for (let count = 1; count <= 1028; count += 1) {
    const heard = quick.next();
    say('a', String(count));
    expect((await heard).value?.text).toBe(String(count));
  }
  await quick.return();
  await begun;
  const drain = async () => {
    for await (const _ of slow);
  };
  await expect(drain()).rejects.toThrow(
    'This subscriber fell too far behind; reattach from its cursor.',
  );
  // Dropping a subscriber doesn't disown the chat. The generator's `finally` does, once the slow
  // reader has met the error.
  expect(owned).toEqual([]);
});
