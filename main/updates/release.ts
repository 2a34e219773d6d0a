import { createPublicKey, verify } from 'node:crypto'

import { z } from 'zod'

/** What the feed says of the newest version. */
const releaseSchema = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+(?:-[a-z]+(?:\.\d+)?)?$/),
  channel: z.string(),
  system: z.string(),
  /** Lies beside the feed. */
  file: z.string().regex(/^[\w.-]+$/),
  size: z.int().positive(),
  sha512: z.string().regex(/^[0-9a-f]{128}$/),
  date: z.string(),
  /** Markdown, with a part for each language between marks. */
  notes: z.string().optional(),
})
export type Release = z.infer<typeof releaseSchema>

/** The signature covers the text as it stands. */
const feedSchema = z.object({ release: z.string(), signature: z.string() })

/** Names the feed of a channel for a system, such as "latest-linux-x64.json". */
export const feedName = (channel: string, system: string): string => `${channel}-${system}.json`

const SYSTEM_NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macos', win32: 'windows' }
export const systemName = (platform: NodeJS.Platform, arch: string): string =>
  `${SYSTEM_NAMES[platform] ?? platform}-${arch}`

/** Throws unless the holder of our key has written it, for this channel and system. */
export function readFeed(
  text: string,
  publicKey: string,
  expected: Pick<Release, 'channel' | 'system'>,
): Release {
  const { release: signed, signature } = feedSchema.parse(JSON.parse(text))
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' })
  if (!verify(null, Buffer.from(signed), key, Buffer.from(signature, 'base64')))
    throw new Error('The update feed is not signed by the maker of this program')
  const release = releaseSchema.parse(JSON.parse(signed))
  if (release.channel !== expected.channel || release.system !== expected.system)
    throw new Error(`The update feed is that of ${release.channel} for ${release.system}`)
  return release
}

/** Above 0 when the first is the newer one: beta.2 < beta.10 < rc.1 < the release. */
export function compareVersions(one: string, other: string): number {
  const [numbers, preRelease] = split(one)
  const [otherNumbers, otherPreRelease] = split(other)
  const difference = compareParts(numbers, otherNumbers)
  if (difference || !preRelease || !otherPreRelease)
    return difference || Number(!preRelease) - Number(!otherPreRelease)
  return compareParts(preRelease, otherPreRelease)
}

function split(version: string): [numbers: string[], preRelease: string[] | undefined] {
  const [numbers = '', preRelease] = version.split('-')
  return [numbers.split('.'), preRelease?.split('.')]
}

function compareParts(parts: string[], others: string[]): number {
  for (let at = 0; at < Math.max(parts.length, others.length); at++) {
    const difference = (parts[at] ?? '').localeCompare(others[at] ?? '', 'en', { numeric: true })
    if (difference) return difference
  }
  return 0
}
