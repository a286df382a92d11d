/*
 * Checks which console calls tellPrinted passes to its log: ordinary prints go through with their
 * values joined, while notes of the file bridge and errors within runQuietly don't.
 */
import { runQuietly } from '@zorlen/runtime/kernel-services';
import { expect, onTestFinished, test, vi } from 'vitest';
import { tellPrinted } from './tell-printed.ts';

test('a person sees what the model prints, and not what its process notes of itself', async () => {
  for (const name of ['debug', 'log', 'info', 'warn', 'error'] as const) {
    const spy = vi.spyOn(console, name).mockImplementation(() => {});
    onTestFinished(() => spy.mockRestore());
  }
  const log = vi.fn();
  // The spies have to come first, because tellPrinted keeps the console methods that it finds and
  // calls them.
  tellPrinted(log);
  console.warn('[filesystem-bridge] {"duration":2053}');
  console.log('width', 3);
  const late = Promise.withResolvers<void>();
  runQuietly(() => {
    console.error('trace');
    console.info('parts', 12);
    // Quiet has to hold even in a callback that runs after runQuietly has returned.
    setImmediate(() => {
      console.error('Async effect error'); // of a circuit that was left while it was built
      late.resolve();
    });
  });
  await late.promise;
  const told = { level: 'info', origin: { component: 'console' } };
  expect(log.mock.calls).toEqual([
    [{ ...told, message: 'width 3' }],
    [{ ...told, message: 'parts 12' }],
  ]);
});
