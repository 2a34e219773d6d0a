import { createHash, createPrivateKey, createPublicKey, type KeyObject, sign } from 'node:crypto'
import { createReadStream, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'

import { feedName, type Release } from '../../main/updates/release.ts'

/** Who takes early versions also gets all that are finished. */
const CHANNELS = ['beta', 'rc', 'latest']

/** An Ed25519 key, as `openssl genpkey -algorithm ed25519` writes it. */
export const readSigningKey = (file: string): KeyObject => createPrivateKey(readFileSync(file))

/** What a program needs to check signatures of this key. */
export const publicKeyOf = (key: KeyObject): string =>
  createPublicKey(key).export({ format: 'der', type: 'spki' }).toString('base64')

interface FeedEntry {
  version: string
  system: string
  /** The archive of the version. */
  archive: string
  notes?: string
}

/** Tells installed programs of a version, beside its archive. */
export async function writeFeeds({ archive, ...entry }: FeedEntry, key: KeyObject): Promise<void> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(archive), hash)
  const release: Omit<Release, 'channel'> = {
    ...entry,
    file: path.basename(archive),
    size: statSync(archive).size,
    sha512: hash.digest('hex'),
    date: new Date().toISOString(),
  }
  const first = CHANNELS.findIndex((channel) => entry.version.includes(`-${channel}`))
  for (const channel of first < 0 ? CHANNELS : CHANNELS.slice(0, first + 1)) {
    const text = JSON.stringify({ ...release, channel })
    const signature = sign(null, Buffer.from(text), key).toString('base64')
    const file = path.join(path.dirname(archive), feedName(channel, entry.system))
    writeFileSync(file, JSON.stringify({ release: text, signature }))
  }
}
