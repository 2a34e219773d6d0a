import react from '@vitejs/plugin-react'
import tailwindcss from '@tailwindcss/vite'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

import { aliases } from './tools/aliases.ts'

import { findBrowser } from './runtime/browser/findBrowser.ts'

/** `*.test.ts` runs in Node.js, `*.test.tsx` in a page of the installed browser. */
export default defineConfig({
  resolve: { alias: aliases },
  test: {
    setupFiles: ['./tests/support/patience.ts'],
    testTimeout: 120_000,
    hookTimeout: 120_000,
    // What is true on a quiet machine within a moment may take longer on a busy one.
    expect: { poll: { timeout: 30_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          environment: 'node',
          include: ['{runtime,main,shared,bridge,renderer,tools}/**/*.test.ts'],
        },
      },
      {
        extends: true,
        plugins: [react(), tailwindcss()],
        test: {
          name: 'page',
          include: ['renderer/**/*.test.tsx'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findBrowser() ?? undefined } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
