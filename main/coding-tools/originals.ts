import fs from 'node:fs/promises'
import path from 'node:path'

import type { CliConfigTarget } from '@shared/data/codingTool'
import type { CodeCli } from '@shared/data/preference'

import { application } from '../core/application'
import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { isNodeError } from '../core/fs'

/** Null: there was no such file. */
type Originals = Partial<Record<CliConfigTarget, string | null>>

/**
 * The settings files of a tool as they were before our first change. A key that the person had written there stands
 * nowhere else once ours has taken its place.
 */
export async function readOriginals(cliTool: CodeCli): Promise<Originals | undefined> {
  try {
    return JSON.parse(await fs.readFile(fileOf(cliTool), 'utf8')) as Originals
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return undefined
    throw error
  }
}

/** Only what was there before the very first change is the person's own. Answers whether this is it. */
export async function keepOriginals(cliTool: CodeCli, read: () => Promise<Originals>): Promise<boolean> {
  if (await readOriginals(cliTool)) return false
  const file = fileOf(cliTool)
  await fs.mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  await atomicWriteFile(file, JSON.stringify(await read()), { mode: 0o600 })
  return true
}

export const forgetOriginals = (cliTool: CodeCli): Promise<void> => fs.rm(fileOf(cliTool), { force: true })

/** With the home folder, as the settings files themselves: several profiles may share both. */
const fileOf = (cliTool: CodeCli): string =>
  path.join(application.getPath('zentri.config'), 'coding-tools', `${cliTool}.json`)
