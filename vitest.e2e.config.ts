import { defineConfig } from 'vitest/config'

import './tests/support/bareFonts.ts'
import { PATIENCE_MS } from './tests/support/patienceMs.ts'
import { aliases } from './tools/aliases.ts'

export default defineConfig({
  resolve: { alias: aliases },
  test: {
    include: ['tests/e2e/**/*.test.ts'],
    environment: 'node',
    globalSetup: './tests/support/ownTemp.ts',
    setupFiles: ['./tests/support/patience.ts', './tests/support/noProxy.ts', './tests/support/endApps.ts'],
    provide: { patience: PATIENCE_MS },
    testTimeout: 5 * PATIENCE_MS,
    hookTimeout: 2 * PATIENCE_MS,
    expect: { poll: { timeout: PATIENCE_MS } },
    maxWorkers: '50%',
  },
})
