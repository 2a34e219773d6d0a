import { execFileSync } from 'node:child_process'

import { windowsProgram } from '../desktop/windowsProgram.ts'

/** Where Windows keeps what administrators have set for each browser. */
const KEYS = ['Google\\Chrome', 'Microsoft\\Edge', 'BraveSoftware\\Brave', 'Chromium']

/** Under these a browser shows no window of ours, or one that doesn't reach us. */
const RULES = [
  /^ +(ProxyMode|ProxySettings) /m,
  /^ +(RemoteDebuggingAllowed) +REG_DWORD +0x0\b/m,
  /^ +(DeveloperToolsAvailability) +REG_DWORD +0x2\b/m,
]

const known = new Map<string, string | undefined>()

/** The rule of an administrator that keeps us from using the browser; only Windows is asked. */
export function findForbiddingRule(browser: string): string | undefined {
  if (process.platform !== 'win32') return undefined
  if (!known.has(browser)) known.set(browser, readRule(browser))
  return known.get(browser)
}

function readRule(browser: string): string | undefined {
  const key = KEYS.find((name) => browser.includes(name))
  if (!key) return undefined
  const rules = ['HKLM', 'HKCU'].map((root) => query(`${root}\\Software\\Policies\\${key}`)).join('\n')
  return RULES.map((rule) => rule.exec(rules)?.[1]).find(Boolean)
}

function query(key: string): string {
  try {
    return execFileSync(windowsProgram('reg.exe'), ['query', key], {
      encoding: 'utf8',
      timeout: 3000,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
  } catch {
    return '' // Nobody has set anything.
  }
}
