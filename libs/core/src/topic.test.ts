/*
 * Checks what a topic promises while its subscriptions change: during an event, on a repeated
 * unsubscribe and around a wait.
 */
import { expect, test } from 'vitest';
import { Topic } from './topic.ts';

test('an event reaches those subscribed when it began and still are at their turn', () => {
  const heard: string[] = [];
  const errors: unknown[] = [];
  const topic = new Topic<string>({ name: 'test', onError: (error) => errors.push(error) });
  topic.subscribe(() => {
    // `leaveSecond` is only assigned below, which works because this handler first runs at `emit`.
    leaveSecond();
    topic.subscribe((event) => heard.push(`late ${event}`));
    throw new Error('first');
  });
  const leaveSecond = topic.subscribe((event) => heard.push(`second ${event}`));
  topic.subscribe((event) => heard.push(`third ${event}`));

  topic.emit('a');

  // `late` joined after the event's snapshot was taken, and `second` had left before its turn.
  expect(heard).toEqual(['third a']);
  expect(errors).toHaveLength(1);
});

test('an unsubscribe called twice removes only its own subscription', () => {
  const topic = new Topic<void>({ name: 'test' });
  let calls = 0;
  const handler = (): void => void (calls += 1);
  const leave = topic.subscribe(handler);
  topic.subscribe(handler);
  leave();
  leave();
  topic.emit();
  expect([topic.size, calls]).toEqual([1, 1]);
});

test('who waits for an event gets the first that fits, or nothing once the wait ends', async () => {
  const topic = new Topic<number>({ name: 'test' });
  // The controller itself serves as the wait's options, since it has a `signal`.
  const leaving = new AbortController();
  const even = (event: number) => (event % 2 === 0 ? event : undefined);
  const waits = [
    topic.first(even),
    topic.first((event) => (event > 9 ? event : undefined), leaving),
    topic.first((event) => (event > 9 ? event : undefined), { within: 1 }),
  ];
  // 1 is odd and picks nothing, 2 settles the first wait, and 4 ends no other wait as it isn't
  // above 9.
  for (const event of [1, 2, 4]) topic.emit(event);
  leaving.abort();
  expect(await Promise.all(waits)).toEqual([2, undefined, undefined]);
  expect(topic.size).toBe(0);
});
