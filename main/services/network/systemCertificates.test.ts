import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import https from 'node:https'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'

import { lacks } from '@runtime/fixtures/lacks'
import { expect, it, onTestFinished, vi } from 'vitest'

import { trustSystemCertificates } from './systemCertificates'

// Only there a variable names the system's certificates.
it.runIf(process.platform === 'linux' && !lacks('openssl'))(
  'reaches servers that only the system trusts',
  async () => {
    const folder = mkdtempSync(path.join(os.tmpdir(), 'certificates-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const [key, cert] = ['key.pem', 'cert.pem'].map((name) => path.join(folder, name)) as [string, string]
    const subject = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost']
    execFileSync(
      'openssl',
      ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-keyout', key, '-out', cert, ...subject],
      { stdio: 'ignore' },
    )
    vi.stubEnv('SSL_CERT_FILE', cert)
    const server = https.createServer({ key: readFileSync(key), cert: readFileSync(cert) }, (_, response) =>
      response.end('hello'),
    )
    await new Promise<void>((resolve) => server.listen(0, resolve))
    onTestFinished(() => void server.close())
    const url = `https://localhost:${(server.address() as AddressInfo).port}`

    await expect(fetch(url)).rejects.toThrow('fetch failed')
    await trustSystemCertificates()
    expect(await (await fetch(url)).text()).toBe('hello')
  },
)
