import { isHeavyDrawing } from '@shared/utils/heavyDrawings'
import { realpathSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'

import { application } from '../core/application'
import { isPathInside } from '../core/fs'
import type { PathKey } from '../core/paths'
import { nearestExistingRealPath } from './pathGuards'

/** Below the program's own folders only what people put there themselves. */
const PRIVATE: PathKey[] = ['app.userdata', 'app.browser', 'zentri.home']
const SHOWN: PathKey[] = [
  'feature.agents.claude.plans',
  'feature.agents.data',
  'feature.agents.skills',
  'feature.agents.system_workspaces',
  'feature.files.data',
  'feature.knowledgebase.data',
  'feature.mcp',
  'feature.mcp.workspace',
  'feature.notes.data',
]

/** Whether pages may load a file by its address, and guests show what lies beside them. */
export async function mayPagesLoad(file: string): Promise<boolean> {
  if (!mayPagesRead(file)) return false
  // Who shows a picture can't look into it, and it can hold up the page for good.
  if (!/\.svg$/i.test(file)) return true
  const text = await readFile(file, 'utf8').catch(() => '') // The answer says what is wrong with it.
  const { DOMParser } = await import('linkedom')
  const parse = (svg: string) =>
    new DOMParser().parseFromString(expandEntities(svg), 'image/svg+xml') as unknown as Document
  return !isHeavyDrawing(parse(text), parse)
}

/** As browsers do, which this reader of XML doesn't. */
function expandEntities(svg: string): string {
  const entities = new Map(
    Array.from(svg.matchAll(/<!ENTITY\s+([\w:.-]+)\s+["']([^"']{0,200})/g), ([, name, value]) => [
      name,
      value,
    ]),
  )
  return entities.size > 0 ? svg.replace(/&([\w:.-]+);/g, (whole, name) => entities.get(name) ?? whole) : svg
}

/**
 * Whether they may know what is in it. Never what the program keeps
 * to itself: its database, its keys, the browser's profile.
 */
function mayPagesRead(file: string): boolean {
  let target: string
  try {
    target = realpathSync.native(file)
  } catch {
    return false // It isn't there, or isn't for us.
  }
  return !isPrivate(target)
}

/** The same for those who name files by their paths, to read or to change them. */
export async function refusePrivateFiles(...files: string[]): Promise<void> {
  for (const file of files) {
    if (!isPrivate(await nearestExistingRealPath(file))) continue
    throw new Error(`The program keeps this file to itself: ${file}`)
  }
}

const isPrivate = (realPath: string) =>
  isBelowOneOf(realPath, PRIVATE) && !isBelowOneOf(realPath, SHOWN) && !isLongOutput(realPath)

/** What a command of an agent has written: a conversation shows the beginning, and leads to the file. */
const isLongOutput = (realPath: string) =>
  path.basename(path.dirname(realPath)) === 'tool-results' &&
  isBelowOneOf(realPath, ['feature.agents.claude.root'])

const isBelowOneOf = (file: string, folders: PathKey[]) =>
  folders.some((key) => isPathInside(file, realOf(application.getPath(key))))

/** In the system's own words: Windows has short names for files, and letters for folders and for disks of the network. */
function realOf(folder: string): string {
  try {
    return realpathSync.native(folder)
  } catch {
    return folder
  }
}
