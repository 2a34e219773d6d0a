import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'

import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, normalizePath, type Plugin } from 'vite'

import { aliases } from './tools/aliases.ts'
import { completeTexts } from './tools/texts.ts'

const windows = path.join(import.meta.dirname, 'renderer/windows')

/** Each folder of renderer/windows is a page of its own; the gallery is for developers and isn't shipped. */
function pages(mode: string): Record<string, string> {
  const names = readdirSync(windows).filter((name) => existsSync(path.join(windows, name, 'index.html')))
  const shipped = names.filter((name) => mode !== 'production' || name !== 'gallery')
  return Object.fromEntries(shipped.map((name) => [name, path.join(windows, name, 'index.html')]))
}

/** What a page shows while it loads is there at once: the browser draws nothing before the styles named above it. */
const loadLast: Plugin = {
  name: 'load-last',
  enforce: 'post',
  transformIndexHtml: {
    order: 'post',
    handler(html) {
      const needs =
        /^ *<(?:link rel="(?:modulepreload|stylesheet)"|script type="module")[^>]*>(?:<\/script>)?\n/gm
      const all = html.match(needs) ?? []
      return html.replace(needs, '').replace('  </body>', `${all.join('')}  </body>`)
    },
  },
}

/** All that the main window needs to start, itself included. */
const ofMainWindow = new Set<string>()

const findMainWindow: Plugin = {
  name: 'find-main-window',
  apply: 'build',
  buildEnd() {
    ofMainWindow.clear()
    ofMainWindow.add(normalizePath(path.join(windows, 'main/index.html')))
    // The set grows while it is walked through.
    for (const id of ofMainWindow)
      for (const imported of this.getModuleInfo(id)?.importedIds ?? []) ofMainWindow.add(imported)
  },
}

export default defineConfig(({ mode }) => ({
  root: path.join(import.meta.dirname, 'renderer'),
  base: './',
  resolve: { alias: aliases },
  plugins: [completeTexts(), react(), tailwindcss(), loadLast, findMainWindow],
  build: {
    outDir: path.join(import.meta.dirname, 'dist/renderer'),
    emptyOutDir: true,
    license: { fileName: 'licenses.md' },
    target: 'chrome130',
    rolldownOptions: {
      input: pages(mode),
      experimental: { onDemandWrapping: true },
      // What pages need at once comes in few files: each costs a request. The main window opens first, and loads no
      // more than it needs; the pages themselves stay apart.
      output: {
        // Files that are put together in this way may need each other, and then a page would not start at all.
        strictExecutionOrder: true,
        codeSplitting: {
          groups: [
            { name: 'start', tags: ['$initial'], test: (id) => ofMainWindow.has(id), priority: 1 },
            { name: 'more', tags: ['$initial'] },
          ],
        },
      },
    },
  },
}))
