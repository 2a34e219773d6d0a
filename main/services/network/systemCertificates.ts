import { once } from 'node:events'
import path from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { Worker } from 'node:worker_threads'

import { PROGRAM_ROOT } from '../core/program'

const WORKER = path.join(PROGRAM_ROOT, 'main/services/network/certificatesWorker.ts')

/**
 * Trusts whom the system trusts. Many companies and virus scanners read encrypted traffic and seal it again with a
 * certificate that they have put there; Node.js by itself knows only the public ones, and no request would succeed.
 */
export async function trustSystemCertificates(): Promise<void> {
  const [found] = (await once(new Worker(WORKER), 'message')) as [string[]]
  const known = new Set(getCACertificates('default'))
  const missing = new Set(found.filter((certificate) => !known.has(certificate)))
  if (missing.size > 0) setDefaultCACertificates([...known, ...missing])
}
