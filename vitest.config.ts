import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{libs,packages,src,client,scripts}/**/*.test.ts'],
    reporters: ['default', './scripts/test-totals.ts'],
    testTimeout: 20_000, // real processes and browsers start slowly on a busy machine
  },
});
