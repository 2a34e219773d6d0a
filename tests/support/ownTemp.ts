import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

/** What a run of tests leaves among the temporary files goes with it, whichever test has forgotten it. */
export default function keepTogether(): void {
  if (process.env['TESTS_TEMP']) return // The process runs tests for the second time.
  // A short name, since the paths of sockets may not be long.
  const folder = mkdtempSync(path.join(os.tmpdir(), 'tests-'))
  for (const name of ['TESTS_TEMP', 'TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder
  // Not earlier: the browser that shows the pages keeps its files there.
  process.once('exit', () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    } catch (error) {
      console.warn('Some temporary files of the tests stay:', error)
    }
  })
}
