import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { expect, it, onTestFinished, vi } from 'vitest'

import { findBrowser } from './findBrowser'

const put = (file: string, text: string) => {
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  return file
}

it.skipIf(process.platform === 'win32')(
  'takes a browser on Windows in which no rule of an administrator hides us, if there is one',
  () => {
    const folder = mkdtempSync(path.join(os.tmpdir(), 'browsers-'))
    const platform = Object.getOwnPropertyDescriptor(process, 'platform')!
    onTestFinished(() => {
      Object.defineProperty(process, 'platform', platform)
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    })
    const chrome = put(path.join(folder, 'Google\\Chrome\\Application\\chrome.exe'), '')
    const edge = path.join(folder, 'Microsoft\\Edge\\Application\\msedge.exe')
    put(
      path.join(folder, 'System32/reg.exe'),
      String.raw`case "$2" in *HKLM*Chrome) printf 'HKEY…\r\n    ProxyMode    REG_SZ    direct\r\n';; *) exit 1;; esac`,
    )
    vi.stubEnv('VORELITH_BROWSER', undefined)
    vi.stubEnv('PROGRAMFILES', folder)
    vi.stubEnv('SystemRoot', folder)
    Object.defineProperty(process, 'platform', { ...platform, value: 'win32' })
    expect(findBrowser()).toBe(chrome)
    put(edge, '')
    expect(findBrowser()).toBe(edge)
  },
)
