import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{libs,packages,src,client,scripts}/**/*.test.ts'],
    reporters: ['default', './scripts/test-totals.ts'],
    // Real processes and browsers start slowly on a busy machine.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 120_000 } },
  },
});
