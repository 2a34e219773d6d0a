import path from 'node:path'

import { isThere } from '../core/fs'
import { isBesideMovedData } from '../core/userDataLocation'
import { getDeviceType, getHostname } from '../services/app/deviceInfo'

const PREFIX = 'zentri-studio.'
export const ARCHIVE_ENDING = '.zip'
/** While an archive is being written or sent; no list shows it. */
export const UNFINISHED_ENDING = '.part'

/** Of this computer. An old copy of moved data counts as another one, else its archives would push out newer ones. */
function suffix(): string {
  const host = `${getHostname() || 'unknown'}${isBesideMovedData() ? '-other-folder' : ''}`
  return `.${host}.${getDeviceType() || 'unknown'}${ARCHIVE_ENDING}`
}

export const createBackupFileName = (): string => `${PREFIX}${digitsOf(new Date())}${suffix()}`

/**
 * For a folder that the person has picked. It names no computer, so that the archive is never removed by itself, and the
 * second one of a minute doesn't take the place of the first.
 */
export function createSingleFileName(folder: string): string {
  const name = `${PREFIX}${digitsOf(new Date()).slice(0, -2)}`
  let fileName = name + ARCHIVE_ENDING
  for (let number = 2; isThere(path.join(folder, fileName)); number += 1) {
    fileName = `${name}-${number}${ARCHIVE_ENDING}`
  }
  return fileName
}

/** The year to the second, in local time, as people name the moment. */
function digitsOf(now: Date): string {
  const parts = [now.getMonth() + 1, now.getDate(), now.getHours(), now.getMinutes(), now.getSeconds()]
  return [now.getFullYear(), ...parts.map((part) => String(part).padStart(2, '0'))].join('')
}

/**
 * Made by this computer under a name that nobody has edited: only such archives are ever removed by themselves.
 * The host "home" must not take those of "office.home" for its own.
 */
export function isOwnArchive(fileName: string): boolean {
  const [start, end] = [fileName.startsWith(PREFIX), fileName.endsWith(suffix())]
  return start && end && /^\d+$/.test(fileName.slice(PREFIX.length, -suffix().length))
}

/**
 * Also what is being written under the names that backups into a chosen folder get. Under a name of the user's own the
 * whole ending has to fit, since other programs use ".part" too.
 */
export const isUnfinishedArchive = (fileName: string): boolean =>
  (fileName.startsWith(PREFIX) && fileName.includes(ARCHIVE_ENDING + UNFINISHED_ENDING)) ||
  fileName.endsWith(`${ARCHIVE_ENDING}${UNFINISHED_ENDING}.new`)

/** Names come from pages and from servers. */
export function assertPlainName(fileName: string): string {
  if (/[/\\\0]/.test(fileName) || fileName === '.' || fileName === '..' || fileName === '') {
    throw new Error('Invalid file path: path traversal detected')
  }
  return fileName
}
