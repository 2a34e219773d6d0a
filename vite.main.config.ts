import path from 'node:path'

import { defineConfig } from 'vite'

import { aliases } from './tools/aliases.ts'

/** The main process. */
export default defineConfig({
  resolve: { alias: aliases },
  // One file loads faster than thousands of small ones; only native modules stay outside.
  ssr: { noExternal: true, external: ['@napi-rs/canvas', 'better-sqlite3', 'tesseract.js'] },
  build: {
    ssr: true,
    outDir: path.join(import.meta.dirname, 'dist/main'),
    emptyOutDir: true,
    target: 'node24',
    minify: false,
    sourcemap: true,
    rolldownOptions: { input: { index: path.join(import.meta.dirname, 'main/index.ts') } },
  },
})
