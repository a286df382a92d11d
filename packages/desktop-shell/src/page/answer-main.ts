import type { Bridge } from './bridge.ts';

/** Answers what the main process asks with `askPage`. */
export function answerMain(
  bridge: Bridge,
  channel: string,
  answer: (value: unknown) => unknown,
): void {
  bridge.on(channel, async (request) => {
    const { id, value } = request as { id: string; value: unknown };
    try {
      bridge.send('~answer', { id, value: await answer(value) });
    } catch (error) {
      bridge.send('~answer', { id, error: (error as Error).message });
    }
  });
}
