import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{libs,packages,src,client,scripts}/**/*.test.ts'],
    globalSetup: './scripts/test-folder.ts',
    reporters: ['default', './scripts/test-totals.ts'],
    maxWorkers: availableParallelism() + 1, // most tests wait for processes
    // Real processes start slowly on a busy machine. Tests that need longer say so themselves.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    // CI tries a failed test once more and names it, so that one race there doesn't hold back all work.
    retry: process.env['CI'] ? 1 : 0,
    expect: { poll: { timeout: 60_000 } }, // less than a test may take, so that its error tells what is missing
  },
});
