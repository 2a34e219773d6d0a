import { compileBlacklistEntry } from '@shared/data/webSearch'

/** One entry a line; blank lines are none. */
export function parseWebSearchBlacklistInput(text: string): {
  validDomains: string[]
  invalidEntries: string[]
} {
  const entries = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  return {
    validDomains: entries.filter(isValid),
    invalidEntries: entries.filter((entry) => !isValid(entry)),
  }
}

function isValid(entry: string): boolean {
  try {
    compileBlacklistEntry(entry)
    return true
  } catch {
    return false // The page names the entry.
  }
}
