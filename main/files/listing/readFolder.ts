import { isFolder } from '../../core/fs'

import type { Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

export interface FolderEntry {
  name: string
  isDirectory: boolean
  /** Leads elsewhere, and may lead back: nobody who walks through folders follows it. */
  isLink: boolean
}

/** What systems leave in folders for themselves. */
const JUNK: ReadonlySet<string> = new Set(['.DS_Store', '.localized', 'Thumbs.db', 'desktop.ini'])

/** What lies directly in the folder. A link is what it leads to; one that leads nowhere is a file. */
export async function readFolder(folder: string): Promise<FolderEntry[]> {
  const dirents = await fs.readdir(folder, { withFileTypes: true })
  const wanted = dirents.filter(({ name }) => !JUNK.has(name))
  return Promise.all(wanted.map((dirent) => describe(folder, dirent)))
}

async function describe(folder: string, dirent: Dirent): Promise<FolderEntry> {
  const { name } = dirent
  if (!dirent.isSymbolicLink()) return { name, isDirectory: dirent.isDirectory(), isLink: false }
  const isDirectory = await isFolder(path.join(folder, name))
  return { name, isDirectory, isLink: true }
}
