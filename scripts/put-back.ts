import { afterAll, vi } from 'vitest';

// Test files that share a process run one after another there, so what one has replaced goes with it.
afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});
