import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

import { explainMissingBrowser, findBrowser } from '../runtime/browser/findBrowser.ts'

/** Vorelith shows its pages in an installed browser; says what to do when there is none, and ends. */
export function requireBrowser(): string {
  if (!findBrowser() && !process.env.VORELITH_BROWSER) installOnDebian(['chromium'])
  const found = findBrowser()
  if (found) return found
  console.error(explainMissingBrowser())
  process.exit(1)
}

export const isDebian = existsSync('/etc/debian_version')

/** On a bare Debian machine, as in a build container, root can simply install what is missing. Others get `false`. */
export function installOnDebian(packages: readonly string[]): boolean {
  if (!isDebian || process.getuid?.() !== 0) return false
  console.error(`Installing the Debian packages ${packages.join(', ')} …`)
  const options = { stdio: 'inherit', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } } as const
  spawnSync('apt-get', ['update', '-q'], options)
  return (
    spawnSync('apt-get', ['install', '-yq', '--no-install-recommends', ...packages], options).status === 0
  )
}
