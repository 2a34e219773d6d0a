import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import path from 'node:path'

import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { normalizeForComparison } from '../../../core/fs'
import { findUpgradeBlock } from './upgradePath'
import { hasV1Data } from './oldData'

/** Where an installation of the previous generation kept its data. */
interface LegacyEntry {
  executablePath: string
  dataPath: string
}

type LegacyUserData =
  /** The user data of this run, whether or not they hold anything old. */
  | { kind: 'default' }
  /** Elsewhere: that folder becomes the one of this installation. */
  | { kind: 'redirect'; target: string }
  /** There should be some here, but the folder can't be used now. */
  | { kind: 'inaccessible'; path: string }

interface Search {
  currentUserData: string
  currentExe: string
  currentVersion: string
  entries: readonly LegacyEntry[]
}

/** The previous generation could keep its data wherever a person wanted, each installation its own. */
export function selectLegacyUserData(search: Search): LegacyUserData {
  const { currentUserData, currentExe, currentVersion, entries } = search
  const choose = (folder: string): LegacyUserData =>
    isSameLocation(folder, currentUserData) ? { kind: 'default' } : { kind: 'redirect', target: folder }

  const own = entries.find(({ executablePath }) => isSameLocation(executablePath, currentExe))
  if (own)
    return isUsableDir(own.dataPath) ? choose(own.dataPath) : { kind: 'inaccessible', path: own.dataPath }

  // A portable program takes its data with it, so it never shares them with an installed one.
  const others = isPortable(currentExe)
    ? []
    : entries.filter(({ executablePath }) => !isPortable(executablePath))
  const folders = [currentUserData, ...others.map(({ dataPath }) => dataPath)]
  const candidates = folders.filter((folder) => isUsableDir(folder) && hasV1Data(folder))
  const usable = candidates.filter((folder) => !findUpgradeBlock(folder, currentVersion))
  const latest = mostRecent(usable) ?? mostRecent(candidates)
  if (latest) return choose(latest)
  const missing = others.find(({ dataPath }) => !isUsableDir(dataPath))
  return missing ? { kind: 'inaccessible', path: missing.dataPath } : { kind: 'default' }
}

/** From a file in the home folder: one folder for all installations, or a list of them. */
export function readLegacyEntries(configFile: string, currentExe: string): LegacyEntry[] {
  let config: unknown
  try {
    config = parseJSON(readFileSync(configFile, 'utf8'))
  } catch {
    return [] // Most people have none.
  }
  const dataPath = isRecord(config) ? config.appDataPath : undefined
  const entries = typeof dataPath === 'string' ? [{ executablePath: currentExe, dataPath }] : dataPath
  return Array.isArray(entries) ? entries.filter(isEntry) : []
}

const isEntry = (value: unknown): value is LegacyEntry =>
  isRecord(value) &&
  typeof value.executablePath === 'string' &&
  typeof value.dataPath === 'string' &&
  value.dataPath !== ''

const isSameLocation = (one: string, other: string): boolean =>
  normalizeForComparison(one) === normalizeForComparison(other)

const isPortable = (executable: string): boolean => /portable\.exe$/i.test(executable)

function isUsableDir(folder: string): boolean {
  try {
    accessSync(folder, constants.R_OK | constants.W_OK)
    return statSync(folder).isDirectory()
  } catch {
    return false // Perhaps on a disk that isn't there today.
  }
}

/** By the last time that anything was stored. */
function mostRecent(folders: readonly string[]): string | undefined {
  const lastUse = (folder: string) =>
    Math.max(
      ...['version.log', 'Local Storage/leveldb', 'Data'].map(
        (entry) => statSync(path.join(folder, entry), { throwIfNoEntry: false })?.mtimeMs ?? 0,
      ),
    )
  return folders.toSorted((a, b) => lastUse(b) - lastUse(a))[0]
}
