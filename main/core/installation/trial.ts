import {
  constants,
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'

import { atomicWriteFileSync } from '../atomicFiles/atomicWrite'
import { untilFree, untilFreeSync } from '../atomicFiles/heldFiles'
import { isDiskFull } from '../fs'
import { isProcessRunning } from '../isProcessRunning'
import { STARTER, UPDATES_FOLDER } from './installation'

/**
 * The first start of a version that an update has brought. Until its first page asks for something, the version before
 * comes back by itself, with the data as they were.
 *
 * The updater leaves the file `trial`. Whoever renames it to its own process number runs the trial, so there is only
 * one; a process beside it watches it.
 */
export interface Trial {
  version: string
  /** What `current` said before; null: it wasn't there. */
  previous: string | null
  /** Files and folders. Copies of them lie beside them, unless they didn't exist. */
  kept?: { file: string; existed: boolean }[]
  /** There was no room for the copies. That says nothing of this version, which is offered again. */
  isBlameless?: boolean
}

export const trialFile = (folder: string, process?: number): string =>
  path.join(folder, process ? `trial-${process}` : 'trial')

export const readTrial = (file: string): Trial => JSON.parse(readFileSync(file, 'utf8')) as Trial

const copyOf = (file: string): string => `${file}.before-update`

const HELD_MS = 20_000

// ---- the version on trial ---------------------------------------------------------------------------------

/** From now on this process runs the trial that waits. */
export function takeTrial(folder: string): boolean {
  const waiting = trialFile(folder)
  const now = new Date()
  try {
    // The version before has written it at its end, perhaps days ago, and its age tells how long the trial takes.
    untilFreeSync(() => utimesSync(waiting, now, now), HELD_MS)
    untilFreeSync(() => renameSync(waiting, trialFile(folder, process.pid)), HELD_MS)
    return true
  } catch {
    return false // Another start was quicker.
  }
}

const own = trialFile(UPDATES_FOLDER, process.pid)

export const isOnTrial = (): boolean => STARTER !== undefined && existsSync(own)

/** Before this version changes them. */
export function keepForTrial(files: readonly string[]): void {
  // The copies of a trial that was postponed are still those of the version before.
  if (!isOnTrial() || readTrial(own).kept) return
  const kept = files.map((file) => ({ file, existed: existsSync(file) }))
  const removeCopies = () => {
    for (const { file } of kept) rmSync(copyOf(file), { recursive: true, force: true })
  }
  removeCopies() // An earlier trial may have ended before it had removed its own.
  try {
    for (const { file, existed } of kept) {
      if (existed) cpSync(file, copyOf(file), { recursive: true, mode: constants.COPYFILE_FICLONE })
    }
    atomicWriteFileSync(own, JSON.stringify({ ...readTrial(own), kept } satisfies Trial))
  } catch (error) {
    removeCopies()
    if (isDiskFull(error))
      atomicWriteFileSync(own, JSON.stringify({ ...readTrial(own), isBlameless: true } satisfies Trial))
    throw error
  }
}

/** Its end says nothing of this version: somebody wants it, or another copy of the program runs. The next start tries. */
export function postponeTrial(): void {
  if (isOnTrial()) renameSync(own, trialFile(UPDATES_FOLDER))
}

/** This version works. */
export async function passTrial(): Promise<void> {
  if (!isOnTrial()) return
  const { kept = [] } = readTrial(own)
  // As long as it is there, somebody waits to end this process.
  await untilFree(() => rm(own), HELD_MS)
  for (const { file } of kept) await rm(copyOf(file), { recursive: true, force: true })
}

// ---- going back -------------------------------------------------------------------------------------------

/** Longer than the longest trial: its number then belongs to another process. */
const LONGEST_MS = 60 * 60_000

/** The trial of a process that has ended without passing it. */
export function findFailedTrial(folder: string): string | undefined {
  if (!existsSync(folder)) return undefined // Nothing was ever updated here.
  const trials = readdirSync(folder).filter((name) => /^trial-\d+$/.test(name))
  return trials
    .map((name) => path.join(folder, name))
    .find((file) => {
      const isOld = Date.now() - statSync(file).mtimeMs > LONGEST_MS
      return isOld || !isProcessRunning(Number(path.basename(file).slice('trial-'.length)))
    })
}

/** A kill at any of its steps leaves the file, and the next start begins again. */
export function goBack(folder: string, file: string): void {
  const { version, previous, kept = [], isBlameless } = readTrial(file)
  for (const { file: changed, existed } of kept) {
    const copy = copyOf(changed)
    if (existed && !existsSync(copy)) continue // It is back already.
    untilFreeSync(() => rmSync(changed, { recursive: true, force: true }), HELD_MS)
    if (existed) untilFreeSync(() => renameSync(copy, changed), HELD_MS)
  }
  if (!isBlameless) refuseVersion(folder, version)
  const current = path.join(folder, 'current')
  if (previous === null) rmSync(current, { force: true })
  else atomicWriteFileSync(current, previous)
  rmSync(file)
}

/** Versions that have failed here, and are never offered again. */
export function readRefused(folder: string): string[] {
  const file = path.join(folder, 'refused')
  return existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : []
}

function refuseVersion(folder: string, version: string): void {
  const refused = new Set(readRefused(folder)).add(version)
  atomicWriteFileSync(path.join(folder, 'refused'), [...refused, ''].join('\n'))
}
