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
 * The first start of a version after an update (its trial). If it ends before its first page has sent a request, the
 * previous version is restored automatically, with its data.
 *
 * The updater leaves the file `trial`. The process that renames it to its own process id runs the trial, so there is
 * only one; another process watches it.
 */
export interface Trial {
  version: string
  /** Previous content of the file `current`; null if there was none. */
  previous: string | null
  /** Files and folders that this version may change. Copies of those that existed lie beside them. */
  kept?: { file: string; existed: boolean }[]
  /** The trial failed because the disk was too full for the copies. The version isn't to blame; it is offered again. */
  isBlameless?: boolean
}

export const trialFile = (folder: string, process?: number): string =>
  path.join(folder, process ? `trial-${process}` : 'trial')

export const readTrial = (file: string): Trial => JSON.parse(readFileSync(file, 'utf8')) as Trial

const copyOf = (file: string): string => `${file}.before-update`

const HELD_MS = 20_000

// ---- the version on trial ---------------------------------------------------------------------------------

/** Makes this process run the waiting trial. Returns false if another process has taken it. */
export function takeTrial(folder: string): boolean {
  const waiting = trialFile(folder)
  const now = new Date()
  try {
    // The previous version may have written the file days ago, but its age has to tell how long the trial takes.
    untilFreeSync(() => utimesSync(waiting, now, now), HELD_MS)
    untilFreeSync(() => renameSync(waiting, trialFile(folder, process.pid)), HELD_MS)
    return true
  } catch {
    return false // Another start was quicker.
  }
}

const own = trialFile(UPDATES_FOLDER, process.pid)

export const isOnTrial = (): boolean => STARTER !== undefined && existsSync(own)

/** Copies files before the version on trial changes them. */
export function keepForTrial(files: readonly string[]): void {
  // After a postponed trial, the copies are still those of the previous version.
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

/**
 * Leaves the trial to the next start, when the end of this process says nothing about the version: the user wants it,
 * or another copy of the program is running.
 */
export function postponeTrial(): void {
  if (isOnTrial()) renameSync(own, trialFile(UPDATES_FOLDER))
}

/** Ends the trial successfully, and removes the copies. */
export async function passTrial(): Promise<void> {
  if (!isOnTrial()) return
  const { kept = [] } = readTrial(own)
  // While this file exists, the watching process may still end this one.
  await untilFree(() => rm(own), HELD_MS)
  for (const { file } of kept) await rm(copyOf(file), { recursive: true, force: true })
}

// ---- going back -------------------------------------------------------------------------------------------

/** Longer than any trial takes. The process id of an older one belongs to another process by now. */
const LONGEST_MS = 60 * 60_000

/** Finds the trial of a process that has ended without passing it. */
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

/**
 * Restores the previous version and its data. If it is interrupted at any step, the file of the trial remains, and the
 * next start begins again.
 */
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
