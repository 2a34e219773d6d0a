import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'

/** The folder with the program's package.json, wherever this code was bundled to. */
export const PROGRAM_ROOT = findProgramRoot(import.meta.dirname)

/** What was built from the sources: pages and bundles. */
export const BUILD_ROOT = path.join(PROGRAM_ROOT, 'dist')

export const { productName: PROGRAM_NAME, version: PROGRAM_VERSION } = JSON.parse(
  readFileSync(path.join(PROGRAM_ROOT, 'package.json'), 'utf8'),
) as { productName: string; version: string }

function findProgramRoot(from: string): string {
  if (existsSync(path.join(from, 'package.json'))) return from
  const parent = path.dirname(from)
  if (parent === from) throw new Error("The program's own folder has no package.json")
  return findProgramRoot(parent)
}
