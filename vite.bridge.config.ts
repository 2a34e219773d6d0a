import path from 'node:path'

import { defineConfig } from 'vite'

import { aliases } from './tools/aliases.ts'

/** The bridge runs before a page's own scripts, so it is one plain script without imports. */
export default defineConfig({
  resolve: { alias: aliases },
  build: {
    outDir: path.join(import.meta.dirname, 'dist/bridge'),
    emptyOutDir: true,
    target: 'chrome130',
    lib: {
      entry: path.join(import.meta.dirname, 'bridge/index.ts'),
      formats: ['iife'],
      name: 'bridge',
      fileName: () => 'index.js',
    },
  },
})
