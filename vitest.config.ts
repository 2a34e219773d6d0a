import { globSync, readFileSync } from 'node:fs'

import react from '@vitejs/plugin-react'
import tailwindcss from '@tailwindcss/vite'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

import './tests/support/bareFonts.ts'
import { aliases } from './tools/aliases.ts'
import { completeTexts } from './tools/texts.ts'

import { findBrowser } from './runtime/browser/findBrowser.ts'
import { PATIENCE_MS } from './tests/support/patienceMs.ts'

/**
 * Loading what it tests takes most of the time of a small test, so files that leave nothing behind share their
 * processes. Those that replace modules, or deal with the process itself, get one of their own.
 */
const ownProcess = [
  '{runtime,bridge}/**/*.test.ts',
  'main/{core,services,files}/**/*.test.ts',
  'main/*.test.ts',
  'main/mcp/builtin/web.test.ts',
]
const nodeTests = '{main,renderer,shared,tools}/**/*.test.ts'
const replaceModules = globSync(nodeTests)
  .filter((file) => readFileSync(file, 'utf8').includes('vi.mock('))
  .map((file) => file.replaceAll('\\', '/'))

/** `*.test.ts` runs in Node.js, `*.test.tsx` in a page of the installed browser. */
export default defineConfig({
  resolve: { alias: aliases },
  plugins: [completeTexts()],
  test: {
    globalSetup: './tests/support/ownTemp.ts',
    setupFiles: ['./tests/support/patience.ts'],
    provide: { patience: PATIENCE_MS },
    testTimeout: 2 * PATIENCE_MS,
    hookTimeout: 2 * PATIENCE_MS,
    expect: { poll: { timeout: PATIENCE_MS } },
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          setupFiles: ['./tests/support/loadDrizzle.ts', './tests/support/noProxy.ts'],
          include: [...ownProcess, ...replaceModules],
        },
      },
      {
        extends: true,
        test: {
          name: 'node-shared',
          setupFiles: ['./tests/support/loadDrizzle.ts', './tests/support/noProxy.ts'],
          include: [nodeTests],
          exclude: [...ownProcess, ...replaceModules],
          isolate: false,
          restoreMocks: true,
          unstubEnvs: true,
          unstubGlobals: true,
        },
      },
      {
        extends: true,
        plugins: [react(), tailwindcss()],
        // Only a worker loads it, where it isn't found beforehand: all pages would be loaded anew in the middle of tests.
        optimizeDeps: { include: ['@viz-js/viz'] },
        test: {
          name: 'page',
          include: ['renderer/**/*.test.tsx'],
          // On a busy machine a press may still be sent to the frame of the test file before, which is gone.
          retry: { count: 2, condition: /frame was detached/i },
          // In a fresh clone the first pages wait for everything they need to be built.
          env: { VITEST_BROWSER_IFRAME_TIMEOUT: '300000' },
          browser: {
            enabled: true,
            connectTimeout: 300_000,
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
