import { expect, test } from 'vitest';
import { Topic } from './topic.ts';

test('an event reaches those subscribed when it began and still are at their turn', () => {
  const heard: string[] = [];
  const errors: unknown[] = [];
  const topic = new Topic<string>({ name: 'test', onError: (error) => errors.push(error) });
  topic.subscribe(() => {
    leaveSecond();
    topic.subscribe((event) => heard.push(`late ${event}`));
    throw new Error('first');
  });
  const leaveSecond = topic.subscribe((event) => heard.push(`second ${event}`));
  topic.subscribe((event) => heard.push(`third ${event}`));

  topic.emit('a');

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
