import type { BinaryApplication, BinaryAvailability, BinaryToolSnapshot } from '@shared/data/binary'

/** What a page tells of an installed program. */
export interface BinaryView {
  source: BinaryAvailability['source']
  installed: boolean
  /** Of the copy that runs, when it is ours. */
  installedVersion?: string
  systemPath?: string
  resolvedPath?: string
  applicationStatus?: BinaryApplication['status']
  exactApplied: boolean
  /** Of the copy that we manage. */
  applicationVersion?: string
  hasUpdate: boolean
}

export function interpretBinarySnapshot(
  snapshot: Pick<BinaryToolSnapshot, 'availability' | 'application'> | undefined,
  { latest }: { latest?: string | undefined } = {},
): BinaryView {
  const availability = snapshot?.availability ?? { source: 'none' }
  const { application } = snapshot ?? {}
  const applicationVersion =
    application && 'version' in application && application.version ? application.version : undefined
  const exactApplied = application?.status === 'applied'
  const { source } = availability
  return {
    source,
    installed: source !== 'none',
    ...('version' in availability && availability.version && { installedVersion: availability.version }),
    ...(source === 'system' && { systemPath: availability.path }),
    ...(source !== 'none' && { resolvedPath: availability.path }),
    ...(application && { applicationStatus: application.status }),
    exactApplied,
    ...(applicationVersion && { applicationVersion }),
    hasUpdate: exactApplied && isNewerVersion(latest, applicationVersion),
  }
}

const VERSION = /^v?(\d+)\.(\d+)\.(\d+)(?:-([\w.-]+))?(?:\+.*)?$/

/** By the rules of semantic versions; false where one of them follows none. */
function isNewerVersion(latest: string | undefined, current: string | undefined): boolean {
  const [one, other] = [latest, current].map((version) => VERSION.exec(version?.trim() ?? ''))
  if (!one || !other) return false
  for (const part of [1, 2, 3]) {
    const difference = Number(one[part]) - Number(other[part])
    if (difference !== 0) return difference > 0
  }
  return comparePreReleases(one[4], other[4]) > 0
}

/** A version without such a part is the finished one. */
function comparePreReleases(one: string | undefined, other: string | undefined): number {
  if (!one || !other) return Number(!one) - Number(!other)
  const [ones, others] = [one.split('.'), other.split('.')]
  for (const [at, part] of ones.entries()) {
    const against = others[at]
    if (against === undefined) return 1
    if (part === against) continue
    const [isNumber, isOtherNumber] = [part, against].map((text) => /^\d+$/.test(text))
    if (isNumber && isOtherNumber) return Number(part) - Number(against)
    if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
    return part < against ? -1 : 1
  }
  return ones.length - others.length
}
