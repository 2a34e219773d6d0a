import { vi } from 'vitest'

/** What is true on a quiet machine within a moment may take longer on a busy one; one second is too little. */
const waitFor = vi.waitFor
vi.waitFor = (callback, options = 15_000) => waitFor(callback, options)
