import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

import { findBrowser } from '../runtime/browser/findBrowser.ts'

/** Vorelith shows its pages in an installed browser; says what to do when there is none, and ends. */
export function requireBrowser(): string {
  const found = findBrowser() ?? installOnDebian()
  if (found) return found
  console.error(
    'Vorelith needs a Chromium-based browser: install Chromium, Google Chrome, Microsoft Edge or Brave, or name one in VORELITH_BROWSER.',
  )
  process.exit(1)
}

/** On a bare Debian machine, as in a build container, root can simply install what is missing. */
function installOnDebian(): string | null {
  if (process.getuid?.() !== 0 || !existsSync('/etc/debian_version') || process.env.VORELITH_BROWSER)
    return null
  console.error('No Chromium-based browser found: installing the Debian package "chromium" …')
  const options = { stdio: 'inherit', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } } as const
  spawnSync('apt-get', ['update', '-q'], options)
  spawnSync('apt-get', ['install', '-y', '-q', '--no-install-recommends', 'chromium'], options)
  return findBrowser()
}
