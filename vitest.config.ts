import { globSync, readFileSync } from 'node:fs'

import react from '@vitejs/plugin-react'
import tailwindcss from '@tailwindcss/vite'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

import { aliases } from './tools/aliases.ts'

import { findBrowser } from './runtime/browser/findBrowser.ts'

<<<<<<< HEAD
/**
 * Loading what it tests takes most of the time of a small test, so files that leave nothing behind share their
 * processes. Those that replace modules, or deal with the process itself, get one of their own.
 */
const nodeTests = '{main/ai,main/data,renderer,shared,tools}/**/*.test.ts'
const replaceModules = globSync(nodeTests)
  .filter((file) => readFileSync(file, 'utf8').includes('vi.mock('))
  .map((file) => file.replaceAll('\\', '/'))
=======
const nodeTests = globSync('{runtime,main,shared,bridge,renderer,tools}/**/*.test.ts')
/**
 * Most of the time of a small test goes into loading what it tests, so those that leave nothing behind share their
 * processes. Who replaces modules, or deals with the process itself, gets one of its own.
 */
const needsOwnProcess = (file: string) =>
  /^(runtime|bridge|main.services)\b/.test(file) || /\bvi\.(mock|doMock)\(/.test(readFileSync(file, 'utf8'))
>>>>>>> 8eba466 (wip2)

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
<<<<<<< HEAD
          include: ['{runtime,bridge,main/services}/**/*.test.ts', 'main/*.test.ts', ...replaceModules],
=======
          include: nodeTests.filter(needsOwnProcess),
>>>>>>> 8eba466 (wip2)
        },
      },
      {
        extends: true,
        test: {
<<<<<<< HEAD
          name: 'node-shared',
          include: [nodeTests],
          exclude: replaceModules,
=======
          name: 'node, shared',
          include: nodeTests.filter((file) => !needsOwnProcess(file)),
>>>>>>> 8eba466 (wip2)
          isolate: false,
          restoreMocks: true,
          unstubEnvs: true,
          unstubGlobals: true,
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
