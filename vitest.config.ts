import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{libs,packages,src,client,scripts}/**/*.test.ts'],
    globalSetup: './scripts/test-folder.ts',
    reporters: ['default', './scripts/test-totals.ts'],
    // Real processes and browsers start slowly on a busy machine.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    // CI tries a failed test once more and names it, so that one race there doesn't hold back all work.
    retry: process.env['CI'] ? 1 : 0,
    expect: { poll: { timeout: 120_000 } },
  },
});
