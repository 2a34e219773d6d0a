import os from 'node:os'

import { app } from '@runtime'
import { askProgram } from '@runtime/desktop/askProgram'

export const getHostname = (): string => os.hostname()

export function getDeviceType(): string {
  const names: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'windows' }
  return names[process.platform] ?? 'linux'
}

export interface SystemInfo {
  platform: NodeJS.Platform
  arch: string
  osRelease: string
  appVersion: string
  /** As programs name the system to others: "Windows 11", "Mac OS X 14_5". */
  osString: string
  archString: string
}

export async function getSystemInfo(): Promise<SystemInfo> {
  const { platform, arch } = process
  const osRelease = os.release()
  const macVersion = platform === 'darwin' ? await askMacVersion() : undefined
  return {
    platform,
    arch,
    osRelease,
    appVersion: app.version,
    osString: nameSystem(platform, arch, osRelease, macVersion),
    archString: arch === 'x64' ? 'x86_64' : arch,
  }
}

/** The kernel's release is another number than the one that people know. */
const askMacVersion = (): Promise<string | undefined> =>
  askProgram('sw_vers', ['-productVersion']).then(
    (version) => version.trim(),
    () => undefined,
  )

export function nameSystem(platform: string, arch: string, release: string, macVersion?: string): string {
  if (platform === 'win32') return Number(release.split('.')[2]) >= 22_000 ? 'Windows 11' : 'Windows 10'
  if (platform === 'linux') return `Linux ${arch}`
  if (platform !== 'darwin') return `${platform} ${arch}`
  const version = macVersion?.replaceAll('.', '_') ?? release.split('.').slice(0, 2).join('_')
  return `${arch === 'arm64' ? '' : 'Intel '}Mac OS X ${version}`
}
