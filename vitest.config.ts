import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{libs,packages,src,client,scripts}/**/*.test.ts'],
    reporters: ['default', './scripts/test-totals.ts'],
    // Real processes and browsers start slowly on a busy machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // A machine that is busy with all tests at once may stop a real process for seconds.
    retry: process.env['CI'] ? 2 : 0,
    expect: { poll: { timeout: 10_000 } },
  },
});
