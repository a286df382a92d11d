/*
 * Checks that composed middleware runs in list order and that the base gets what each one added.
 * Each middleware notes its name and appends a message before it calls next, and the base notes
 * the messages it receives, so one list shows both orders.
 */
import { createAssistantMessageEventStream } from '@earendil-works/pi-ai';
import { expect, test } from 'vitest';
import { composeModelCallMiddleware, type ModelCallMiddleware } from './model-call-middleware.ts';

test('a call passes the middleware in order, and any may change it', async () => {
  const passed: string[] = [];
  const named =
    (name: string): ModelCallMiddleware =>
    async ({ context, ...request }, next) => {
      passed.push(name);
      const message = { role: 'user', content: name, timestamp: 0 } as const;
      return next({ ...request, context: { messages: [...(context.messages ?? []), message] } });
    };
  const answer = createAssistantMessageEventStream();
  const stream = composeModelCallMiddleware(
    (_, { messages }) => {
      passed.push(...messages.map(({ content }) => `got ${String(content)}`));
      return answer;
    },
    [named('a'), named('b')],
  );
  // The very same stream comes back, since neither middleware wraps it.
  expect(await stream({} as never, { messages: [] } as never)).toBe(answer);
  expect(passed).toEqual(['a', 'b', 'got a', 'got b']);
});
