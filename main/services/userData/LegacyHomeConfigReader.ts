import { readFileSync } from 'node:fs'

import { isRecord } from '@shared/utils/isRecord'

import { getNormalizedExecutablePath } from '../../core/userDataLocation'

/**
 * Where the previous generation kept the data of each of its installations, as a file of the home folder says. It is
 * read once; whatever is wrong with it, it then says nothing.
 */
export class LegacyHomeConfigReader {
  private readonly dataPaths: Record<string, string> | null

  constructor(file: string) {
    this.dataPaths = loadSync(file)
  }

  /** By the path of the program. */
  getUserDataPath(): Record<string, string> | null {
    return this.dataPaths
  }
}

function loadSync(file: string): Record<string, string> | null {
  let config: unknown
  try {
    config = JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return null // Most people have none, and a damaged one is worth as much.
  }
  const entries = isRecord(config) ? config.appDataPath : undefined
  // One folder for every installation, so also for this one.
  if (isFilled(entries)) return { [getNormalizedExecutablePath()]: entries }
  if (!Array.isArray(entries)) return null
  const known = entries.flatMap((entry: unknown) =>
    isRecord(entry) && isFilled(entry.executablePath) && isFilled(entry.dataPath)
      ? [[entry.executablePath, entry.dataPath] as const]
      : [],
  )
  return known.length > 0 ? Object.fromEntries(known) : null
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== ''
