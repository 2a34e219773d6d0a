import fs from 'node:fs/promises'
import path from 'node:path'

import { CLI_CONFIG_FILE_SPECS, type CliConfigTarget, getCliConfigTargets } from '@shared/data/codingTool'
import type { CodeCli } from '@shared/data/preference'
import type { CliConfigFile, CliConfigWrite, CliConfigWritten } from '@shared/ipc/codingTools'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { application } from '../core/application'
import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { isNodeError, readOrNull } from '../core/fs'
import { loggerService } from '../core/logger'
import { forgetOriginals, keepOriginals, readOriginals } from './originals'

const logger = loggerService.withContext('CliConfig')

/** They hold keys. */
export const CLI_CONFIG_FILE_MODE = 0o600

const writing = new KeyedMutex()

export async function readCliConfigFiles(cliTool: CodeCli): Promise<CliConfigFile[]> {
  const originals = await readOriginals(cliTool)
  return Promise.all(
    getCliConfigTargets(cliTool).map(async (target) => {
      const file = resolveTargetPath(target)
      const content = await readOrNull(file)
      return { target, path: file, content, ...(originals && { original: originals[target] ?? null }) }
    }),
  )
}

/** All files of a request or none. Never fails: a page shows why nothing was written. */
export async function writeCliConfig(request: CliConfigWrite): Promise<CliConfigWritten> {
  try {
    return await writing.runExclusive(request.cliTool, () => writeInTurn(request))
  } catch (error) {
    logger.error(`Writing the settings of ${request.cliTool} failed`, error)
    return { success: false, message: getErrorMessage(error) || 'Unknown error' }
  }
}

async function writeInTurn({ cliTool, files, isManaged }: CliConfigWrite): Promise<CliConfigWritten> {
  const targets = checkTargets(cliTool, files)
  for (const { target, basedOn } of targets) {
    if (basedOn === undefined || (await readOrNull(resolveTargetPath(target))) === basedOn) continue
    const { label } = CLI_CONFIG_FILE_SPECS[target]
    return { success: false, reason: 'changed', message: `${label} has changed since it was read` }
  }
  const isFirst = isManaged === true && (await keepOriginals(cliTool, () => readTargets(cliTool)))
  try {
    await writeCliConfigFiles(cliTool, targets)
  } catch (error) {
    if (isFirst) await forgetOriginals(cliTool)
    throw error
  }
  if (isManaged === false) await forgetOriginals(cliTool)
  return { success: true }
}

// ---- writing --------------------------------------------------------------------------------------------------

interface Before {
  file: string
  /** Null: there was none. */
  content: string | null
}

/** When one can't be written, those before it are as they were. */
export async function writeCliConfigFiles(
  cliTool: CodeCli,
  files: readonly { target: string; content: string | null }[],
): Promise<void> {
  const touched: Before[] = []
  try {
    for (const { target, content } of checkTargets(cliTool, files)) {
      const file = await followLinks(resolveTargetPath(target))
      touched.push({ file, content: await readOrNull(file) })
      await fs.mkdir(path.dirname(file), { recursive: true })
      await replaceFile(file, content)
      logger.info(`Applied ${cliTool} config to ${file}`)
    }
  } catch (error) {
    for (const before of touched.toReversed()) await putBack(before)
    throw error
  }
}

async function putBack({ file, content }: Before): Promise<void> {
  try {
    await replaceFile(file, content)
  } catch (error) {
    const message =
      content === null
        ? `Failed to delete ${file} during rollback`
        : `Failed to roll back ${file} after write failure`
    logger.error(message, error)
  }
}

async function replaceFile(file: string, content: string | null): Promise<void> {
  if (content === null) await fs.rm(file, { force: true })
  else await atomicWriteFile(file, content, { mode: CLI_CONFIG_FILE_MODE })
}

/** Before anything is touched. */
function checkTargets<File extends { target: string }>(
  cliTool: CodeCli,
  files: readonly File[],
): (File & { target: CliConfigTarget })[] {
  const known: readonly string[] = getCliConfigTargets(cliTool)
  const seen = new Set<string>()
  for (const { target } of files) {
    if (!known.includes(target)) throw new Error(`${target} is not a config file of ${cliTool}`)
    if (seen.has(target)) throw new Error(`Duplicate config target: ${target}`)
    seen.add(target)
  }
  return files as (File & { target: CliConfigTarget })[]
}

// ---- places ---------------------------------------------------------------------------------------------------

export const resolveTargetPath = (target: CliConfigTarget): string =>
  path.join(application.getPath('sys.home'), CLI_CONFIG_FILE_SPECS[target].path)

/**
 * Many people keep their settings in a collection of their own, with links to it. The file there is meant, also when it
 * doesn't exist yet.
 */
async function followLinks(file: string): Promise<string> {
  try {
    return await fs.realpath(file)
  } catch (error) {
    if (!isNodeError(error, 'ENOENT')) throw error
  }
  try {
    return path.resolve(path.dirname(file), await fs.readlink(file))
  } catch {
    return file // No link, and no file.
  }
}

async function readTargets(cliTool: CodeCli): Promise<Partial<Record<CliConfigTarget, string | null>>> {
  const entries = getCliConfigTargets(cliTool).map(
    async (target) => [target, await readOrNull(resolveTargetPath(target))] as const,
  )
  return Object.fromEntries(await Promise.all(entries))
}
