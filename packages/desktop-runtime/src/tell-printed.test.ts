import { expect, onTestFinished, test, vi } from 'vitest';
import { tellPrinted } from './tell-printed.ts';

test('a person sees what the model prints, and not what its process notes of itself', () => {
  for (const name of ['debug', 'log', 'info', 'warn', 'error'] as const) {
    const spy = vi.spyOn(console, name).mockImplementation(() => {});
    onTestFinished(() => spy.mockRestore());
  }
  const log = vi.fn();
  tellPrinted(log);
  console.warn('[filesystem-bridge] {"duration":2053}');
  console.log('width', 3);
  const origin = { component: 'console' };
  expect(log.mock.calls).toEqual([[{ level: 'info', message: 'width 3', origin }]]);
});
