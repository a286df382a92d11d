import type { Bridge } from './bridge.ts';

/** Answers what the main process asks with `askPage`. The signal aborts when it wants no answer any more. */
export function answerMain(
  bridge: Bridge,
  channel: string,
  answer: (value: unknown, signal: AbortSignal) => unknown,
): void {
  bridge.on(channel, async (request) => {
    const { id, value } = request as { id: string; value: unknown };
    const unwanted = new AbortController();
    const stopListening = bridge.on('~withdraw', (withdrawn) => {
      if (withdrawn === id) unwanted.abort();
    });
    try {
      bridge.send('~answer', { id, value: await answer(value, unwanted.signal) });
    } catch (error) {
      bridge.send('~answer', { id, error: (error as Error).message });
    } finally {
      stopListening();
    }
  });
}
