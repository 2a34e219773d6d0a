import { defineConfig } from 'vitest/config'

import { aliases } from './tools/aliases.ts'

export default defineConfig({
  resolve: { alias: aliases },
  test: {
    include: ['tests/e2e/**/*.test.ts'],
    environment: 'node',
    setupFiles: ['./tests/support/patience.ts', './tests/support/noProxy.ts'],
    testTimeout: 300_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
    maxWorkers: '50%',
  },
})
