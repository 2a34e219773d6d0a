import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'

import type { ServiceSettings } from './serviceSettings.ts'

/** The folder with the program's package.json, wherever this code was bundled to. */
export const PROGRAM_ROOT = findProgramRoot(import.meta.dirname)

/** Folder of the build output: pages and bundles. */
export const BUILD_ROOT = path.join(PROGRAM_ROOT, 'dist')

interface Manifest {
  productName: string
  version: string
  /** Written by the build of a package that can update itself. */
  updates?: UpdateSource
  settings?: ServiceSettings
}

export interface UpdateSource {
  /** URL of the folder with the update feeds. */
  feed: string
  /** Public key that verifies the signatures of the feeds: Ed25519, as SPKI in base64. */
  publicKey: string
}

export const {
  productName: PROGRAM_NAME,
  version: PROGRAM_VERSION,
  updates: UPDATE_SOURCE,
  settings: PACKED_SETTINGS,
} = readManifest(PROGRAM_ROOT)

export function readManifest(folder: string): Manifest {
  return JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8')) as Manifest
}

function findProgramRoot(from: string): string {
  if (existsSync(path.join(from, 'package.json'))) return from
  const parent = path.dirname(from)
  if (parent === from) throw new Error("The program's own folder has no package.json")
  return findProgramRoot(parent)
}
