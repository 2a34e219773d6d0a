import { vi } from 'vitest'

/** What is true on a quiet machine within a moment may take long on a busy one; one second is too little. */
const timeout = 60_000
const { waitFor, waitUntil } = vi

// This runs for every test file, and those that share a process share `vi` as well.
if (!('isPatient' in vi)) {
  vi.waitFor = (callback, options) => waitFor(callback, withPatience(options))
  vi.waitUntil = (callback, options) => waitUntil(callback, withPatience(options))
  Object.assign(vi, { isPatient: true })
}

const withPatience = (options: Parameters<typeof waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout, ...options }
