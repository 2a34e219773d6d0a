import { inject, vi } from 'vitest'

/** Tests in a page have no environment to read it from. */
const timeout = inject('patience')
const { waitFor, waitUntil } = vi

// This runs for every test file, and those that share a process share `vi` as well.
if (!('isPatient' in vi)) {
  vi.waitFor = (callback, options) => waitFor(callback, withPatience(options))
  vi.waitUntil = (callback, options) => waitUntil(callback, withPatience(options))
  Object.assign(vi, { isPatient: true })
}

const withPatience = (options: Parameters<typeof waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout, ...options }

declare module 'vitest' {
  interface ProvidedContext {
    patience: number
  }
}
