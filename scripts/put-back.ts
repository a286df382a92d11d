import { afterAll, vi } from 'vitest';
import { closeNotice, notice } from '../client/src/notice/state.ts';

// Test files that share a process run one after another there, so what one has replaced goes with it.
afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  while (notice.value) closeNotice(); // one that lasts would come back in another file's tests
});
