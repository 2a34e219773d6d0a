import path from 'node:path'

import { defineConfig } from 'vite'

import { SCRIPTS } from './main/core/scripts.ts'
import { aliases } from './tools/aliases.ts'
import { completeTexts } from './tools/texts.ts'

/** What runs beside the main process: its threads, and programs for our own Node.js. */
export default defineConfig({
  resolve: { alias: aliases },
  plugins: [completeTexts()],
  ssr: {
    noExternal: true,
    // officeparser has the last two for PDF files and pictures, which others read here.
    external: ['@napi-rs/canvas', 'better-sqlite3', 'pdfjs-dist', 'tesseract.js'],
  },
  build: {
    ssr: true,
    outDir: path.join(import.meta.dirname, 'dist/scripts'),
    emptyOutDir: true,
    license: { fileName: 'licenses.md' },
    target: 'node24',
    minify: false,
    rolldownOptions: {
      input: Object.fromEntries(
        SCRIPTS.map((name) => [name, path.join(import.meta.dirname, `main/${name}.ts`)]),
      ),
    },
  },
})
