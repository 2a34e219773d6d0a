import { spawnSync } from 'node:child_process'

import { findBrowser } from '../runtime/browser/findBrowser.ts'
import { lacks, lacksCertificates } from '../runtime/fixtures/lacks.ts'
import { installOnDebian, isDebian, requireBrowser } from './requireBrowser.ts'

interface Need {
  isMissing: boolean
  package: string
  /** What isn't tested without it. */
  tests: string
}

const lacksPerlBus = () => spawnSync('perl', ['-MNet::DBus', '-e1']).status !== 0

/** What tests use that people needn't have. */
const findMissing = (): Need[] =>
  [
    { isMissing: lacks('git'), package: 'git', tests: 'repositories' },
    { isMissing: lacks('openssl'), package: 'openssl', tests: "the system's certificates" },
    { isMissing: lacks('ss'), package: 'iproute2', tests: 'the gateway of OpenClaw' },
    { isMissing: lacksCertificates(), package: 'ca-certificates', tests: 'the installation of tools' },
    { isMissing: lacks('Xvfb'), package: 'xvfb', tests: 'windows on a desktop' },
    { isMissing: lacks('openbox'), package: 'openbox', tests: 'windows on a desktop' },
    { isMissing: lacks('xdotool'), package: 'xdotool', tests: 'windows on a desktop' },
    { isMissing: lacks('dbus-daemon'), package: 'dbus', tests: 'notices and the tray icon' },
    { isMissing: lacksPerlBus(), package: 'libnet-dbus-perl', tests: 'the sleep of the computer' },
    { isMissing: lacks('gdbus'), package: 'libglib2.0-bin', tests: 'the sleep of the computer' },
    { isMissing: lacks('xdg-open'), package: 'xdg-utils', tests: 'links to the program' },
  ].filter(({ isMissing }) => isMissing)

/** Installs what is missing where that is simple, and else says what is left out. Without a browser it ends. */
export function requireTestPrograms(): void {
  const missing = process.platform === 'linux' ? findMissing() : []
  const packages = missing.map((need) => need.package)
  if (!findBrowser() && !process.env.VORELITH_BROWSER) packages.push('chromium')
  if (packages.length > 0 && !installOnDebian(packages) && missing.length > 0) {
    const tests = [...new Set(missing.map((need) => need.tests))].join(', ')
    const command = isDebian
      ? `sudo apt-get install --no-install-recommends ${packages.join(' ')}`
      : packages.join(', ')
    console.error(`These are not tested: ${tests}. To test them as well, install: ${command}`)
  }
  requireBrowser()
}
