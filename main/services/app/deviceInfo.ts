import os from 'node:os'

export const getHostname = (): string => os.hostname()

export function getDeviceType(): string {
  const names: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'windows' }
  return names[process.platform] ?? 'linux'
}
