import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { expect, it, onTestFinished, vi } from 'vitest'

import { makePrivateFolder } from './privateFolder'

vi.mock('../../../core/platform', async (load) => ({ ...(await load<object>()), isWin: true }))

// Scripts play its programs.
it.skipIf(process.platform === 'win32')(
  'gives a folder on Windows to its user, whatever language the name has',
  async () => {
    const root = mkdtempSync(path.join(os.tmpdir(), 'private-'))
    onTestFinished(() => rmSync(root, { recursive: true }))
    vi.stubEnv('SystemRoot', root)
    onTestFinished(() => void vi.unstubAllEnvs())
    mkdirSync(path.join(root, 'System32'))
    const put = (name: string, script: string) =>
      writeFileSync(path.join(root, 'System32', name), `#!/bin/sh\n${script}`, { mode: 0o755 })
    put('whoami.exe', `printf '"pc\\\\j\\201rgen","S-1-5-21-7-1001"\\r\\n'`)
    put('icacls.exe', `echo "$@" > ${root}/rights`)

    const folder = path.join(root, 'work')
    await makePrivateFolder(folder)
    expect(readFileSync(path.join(root, 'rights'), 'utf8')).toBe(
      `${folder} /inheritance:r /grant:r *S-1-5-21-7-1001:(OI)(CI)F *S-1-5-18:(OI)(CI)F *S-1-5-32-544:(OI)(CI)F\n`,
    )
  },
)
