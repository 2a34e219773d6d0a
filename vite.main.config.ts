import path from 'node:path'

import { defineConfig } from 'vite'

import { aliases } from './tools/aliases.ts'

/** The main process and its workers; libraries stay in node_modules. */
export default defineConfig({
  resolve: { alias: aliases },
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
