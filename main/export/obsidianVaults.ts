import { readdir, readFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'

import { app } from '@runtime'

import type { ObsidianEntry } from '@shared/ipc/export'

import { loggerService } from '../core/logger'
import { isLinux } from '../core/platform'

const logger = loggerService.withContext('ObsidianVaultService')

/** Where the installed application lists its vaults; on Linux packages of other kinds have places of their own. */
const lists = (): string[] => {
  const folders = [app.getPath('appData')]
  if (isLinux) {
    folders.push(path.join(os.homedir(), '.var/app/md.obsidian.Obsidian/config'))
    folders.push(path.join(os.homedir(), 'snap/obsidian/current/.config'))
  }
  return folders.map((folder) => path.join(folder, 'obsidian/obsidian.json'))
}

/** Name to folder. */
async function findVaults(): Promise<Map<string, string>> {
  const vaults = new Map<string, string>()
  for (const file of lists()) {
    try {
      const list = JSON.parse(await readFile(file, 'utf8')) as { vaults?: Record<string, { path?: unknown }> }
      for (const { path: folder } of Object.values(list.vaults ?? {})) {
        if (typeof folder === 'string') vaults.set(path.basename(folder), folder)
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') logger.warn(`Could not read ${file}`, error)
    }
  }
  return vaults
}

export async function getVaults(): Promise<{ name: string }[]> {
  return Array.from((await findVaults()).keys(), (name) => ({ name }))
}

/** Folders and notes; what begins with a dot belongs to programs. */
export async function getFilesByVaultName(vaultName: string): Promise<ObsidianEntry[]> {
  const vault = (await findVaults()).get(vaultName)
  if (!vault) throw new Error(`There is no vault "${vaultName}"`)
  const list = async (folder: string): Promise<ObsidianEntry[]> => {
    const entries = await readdir(path.join(vault, folder), { withFileTypes: true })
    const found = entries
      .filter(({ name }) => !name.startsWith('.'))
      .toSorted((a, b) => a.name.localeCompare(b.name))
      .map(async (entry): Promise<ObsidianEntry[]> => {
        const { name } = entry
        const place = path.posix.join(folder, name)
        if (entry.isDirectory()) return [{ path: place, name, type: 'folder' }, ...(await list(place))]
        return /\.md$/i.test(name) ? [{ path: place, name, type: 'markdown' }] : []
      })
    return (await Promise.all(found)).flat()
  }
  return list('')
}
