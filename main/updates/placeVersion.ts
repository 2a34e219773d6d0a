import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'

import { describeFailure, type FailureKind, KnownError } from '@shared/errors/failureKinds'
import { extract } from 'tar'

import { hash } from '../core/atomicFiles/contentHash.ts'
import { untilFree } from '../core/atomicFiles/heldFiles.ts'
import { isWin } from '../core/platform.ts'
import { PROGRAM_VERSION } from '../core/program.ts'
import { download } from '../services/network/download.ts'
import type { Release } from './release.ts'

/**
 * Brings a version and puts it beside the one in use, in a process of its own: a kill at any step leaves nothing but
 * names that begin with a dot.
 */
export interface PlaceOrder {
  /** The one with all versions. */
  folder: string
  url: string
  release: Pick<Release, 'version' | 'file' | 'size' | 'sha512'>
}
/** Progress from 0 to 1; a failure is the last word. */
export type PlaceReply = { progress: number } | { failure: string; kind: FailureKind }

/** The archive and what is in it lie side by side for a while. */
const ROOM = 4.5
/** Smaller files aren't worth the comparison. */
const LARGE = 2 ** 20
/** Windows looks into every new file before it lets them go. */
const HELD_MS = 60_000
/** `Vorelith/versions/2.1.0` */
const FOLDERS_ABOVE = 3

const say = (reply: PlaceReply) => process.send!(reply)

async function placeVersion({ folder, url, release }: PlaceOrder): Promise<void> {
  const { version, file, size, sha512 } = release
  await fs.mkdir(folder, { recursive: true })
  const { bavail, bsize } = await fs.statfs(folder)
  if (bavail * bsize < ROOM * size)
    throw new KnownError(
      'disk_full',
      `The update needs ${Math.ceil((ROOM * size) / 2 ** 20)} MB of free space`,
    )

  const archive = path.join(folder, `.${file}`)
  const unpacked = path.join(folder, `.${version}`)
  const published = { size, sum: sha512, createHash: () => createHash('sha512') }
  let last = 0
  await download(url, archive, published, (part) => {
    if (part - last < 0.01) return
    last = part
    say({ progress: 0.9 * part })
  })
  await fs.rm(unpacked, { recursive: true, force: true })
  await fs.mkdir(unpacked)
  await extract({ file: archive, cwd: unpacked, strip: FOLDERS_ABOVE, strict: true })
  await fs.rm(archive)
  say({ progress: 0.95 })
  await flush(unpacked)
  await shareLargeFiles(unpacked, path.join(folder, PROGRAM_VERSION))
  await testVersion(unpacked)
  await untilFree(() => fs.rename(unpacked, path.join(folder, version)), HELD_MS)
}

/** After a power cut a file that was only written can be there and empty. */
async function flush(folder: string): Promise<void> {
  const entries = await fs.readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).values()
  const flushNext = async () => {
    for (const { parentPath, name } of files) {
      const file = await fs.open(path.join(parentPath, name), 'r+')
      await file.sync().finally(() => file.close())
    }
  }
  // A disk takes many at once in the time of one.
  await Promise.all(Array.from({ length: 8 }, flushNext))
}

/**
 * Turns large files that are the same in the version in use into hard links to them. Not on Windows: it removes no link to
 * a program that runs, and old versions could never go.
 */
async function shareLargeFiles(folder: string, inUse: string): Promise<void> {
  if (isWin) return
  for (const name of await fs.readdir(folder, { recursive: true })) {
    const [file, used] = [path.join(folder, name), path.join(inUse, name)]
    const [own, other] = await Promise.all([file, used].map((place) => fs.stat(place).catch(() => undefined)))
    if (!own?.isFile() || own.size < LARGE || own.size !== other?.size || own.mode !== other.mode) continue
    if ((await hash(file)) !== (await hash(used))) continue
    const link = `${file}.link`
    try {
      await fs.link(used, link)
      await fs.rename(link, file)
    } catch {
      // Some disks know no links: the copy stays.
    }
  }
}

/** Whether its own Node.js runs on this computer, and loads what was built for it. */
async function testVersion(folder: string): Promise<void> {
  const node = path.join(folder, process.platform === 'win32' ? 'node.exe' : 'node')
  const options = { timeout: 60_000, windowsHide: true }
  await promisify(execFile)(node, [path.join(folder, 'start.js'), '--self-test'], options)
}

process.on('disconnect', () => process.exit()) // Whoever wanted it is gone, or has it.
try {
  await placeVersion(JSON.parse(process.argv[2]!) as PlaceOrder)
} catch (error) {
  const { message, cause } = error as Error
  const failure = cause instanceof Error ? `${message}: ${cause.message}` : message
  say({ failure, kind: describeFailure(error as Error).kind })
  process.exitCode = 1
}
process.disconnect()
