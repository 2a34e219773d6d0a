import { registerHooks } from 'node:module'

/**
 * For each module of drizzle-orm Node.js reads its package.json of 180 kB again, only to learn that it is one. That took
 * three quarters of the time of a small test.
 */
const mark = Symbol.for('vorelith.loadDrizzle')
// This runs for every test file, and many of them share a process.
if (!(mark in globalThis)) {
  Object.assign(globalThis, { [mark]: true })
  registerHooks({
    resolve(specifier, context, next) {
      const { parentURL } = context
      if (
        !specifier.startsWith('.') ||
        !parentURL?.includes('/node_modules/drizzle-orm/') ||
        !parentURL.endsWith('.js')
      )
        return next(specifier, context)
      return { url: new URL(specifier, parentURL).href, format: 'module', shortCircuit: true }
    },
  })
}
