import { execFile } from 'node:child_process'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { promisify } from 'node:util'

import { scriptFile } from '../../core/scripts'

const PRINT_MISSING = scriptFile('services/network/printMissingCertificates')

/**
 * Trusts whom the system trusts. Many companies and virus scanners read encrypted traffic and seal it again with a
 * certificate that they have put there; Node.js by itself knows only the public ones, and no request would succeed.
 *
 * Another process reads them: a thread of this one would leave 15 MB behind for good.
 */
export async function trustSystemCertificates(): Promise<void> {
  const options = { maxBuffer: Infinity, windowsHide: true }
  const { stdout } = await promisify(execFile)(process.execPath, [PRINT_MISSING], options)
  const missing = JSON.parse(stdout) as string[]
  if (missing.length > 0) setDefaultCACertificates([...getCACertificates('default'), ...missing])
}
