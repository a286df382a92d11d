import { expect, test } from 'vitest';
import { OperationDrain } from './operation-drain.ts';

test('waits for what is under way and its reply, and refuses what comes later', async () => {
  const drain = new OperationDrain();
  const order: string[] = [];
  const work = Promise.withResolvers<string>();
  const reply = drain.run(() => work.promise).then((value) => order.push(value));
  const drained = drain.drain().then(() => order.push('drained'));
  await expect(drain.run(async () => 'late')).rejects.toThrow(
    'The runtime filesystem is quiescing and accepts no new operations.',
  );
  work.resolve('reply');
  await Promise.all([reply, drained]);
  expect(order).toEqual(['reply', 'drained']);
  await drain.drain(); // nothing is left to wait for
});
