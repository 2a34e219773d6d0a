import { isBuiltin } from 'node:module'
import path from 'node:path'

import { defineConfig, type Plugin } from 'vite'

import { aliases } from './tools/aliases.ts'
import { completeTexts } from './tools/texts.ts'

/**
 * An `import` of a module of Node.js fetches all that it offers, and some of that loads more: with `http` comes Node.js's own
 * fetch client, and the browser would start 45 ms later.
 */
const lightBuiltins: Plugin = {
  name: 'light-builtins',
  enforce: 'pre',
  // "module" is what the bundler itself begins with.
  resolveId: (id) => (isBuiltin(id) && id !== 'node:module' ? `\0${id.replace('node:', '')}.cjs` : undefined),
  load(id) {
    const [, name] = /^\0([\w/]+)\.cjs$/.exec(id) ?? []
    if (!name) return undefined
    const take = `process.getBuiltinModule('node:${name}')`
    if (!LATE.includes(name)) return `module.exports = ${take}`
    const keys = Object.keys(process.getBuiltinModule(`node:${name}`) as object)
    return `for (const key of ${JSON.stringify(keys)})
      Object.defineProperty(exports, key, { enumerable: true, get: () => ${take}[key] })`
  },
}

/** The browser needn't wait for these: they load when the first of their functions is called. */
const LATE = ['tls', 'zlib']

/** V8 reads plain ASCII twice as fast, and keeps it in half the memory. */
const onlyAscii: Plugin = {
  name: 'only-ascii',
  generateBundle(_, bundle) {
    for (const file of Object.values(bundle)) {
      if (file.type !== 'chunk') continue
      file.code = file.code.replace(/[^\0-\x7f]/g, (unit) => `\\u${hex(unit)}`)
    }
  },
}

const hex = (unit: string) => unit.charCodeAt(0).toString(16).padStart(4, '0')

/** The main process. */
export default defineConfig({
  resolve: { alias: aliases },
  // One file loads faster than thousands of small ones; only native modules stay outside.
  ssr: { noExternal: true, external: ['@napi-rs/canvas', 'better-sqlite3', 'tesseract.js'] },
  plugins: [completeTexts(), lightBuiltins, onlyAscii],
  build: {
    ssr: true,
    outDir: path.join(import.meta.dirname, 'dist/main'),
    emptyOutDir: true,
    license: { fileName: 'licenses.md' },
    target: 'node24',
    minify: false,
    sourcemap: true,
    rolldownOptions: {
      input: {
        index: path.join(import.meta.dirname, 'main/runAtOnce.ts'),
        program: path.join(import.meta.dirname, 'main/runLater.ts'),
      },
    },
  },
})
