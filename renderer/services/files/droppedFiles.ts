import type { FileMetadata } from '@shared/data/file'
import { z } from 'zod'

import { loggerService } from '../LoggerService'

const logger = loggerService.withContext('Utils:Input')

type Drop = Pick<DragEvent, 'dataTransfer'>

const pathsSchema = z.array(z.string())

/** The files of a drop, in its order. One that can't be had is left out. */
export async function getFilesFromDropEvent({ dataTransfer }: Drop): Promise<FileMetadata[]> {
  const files = [...(dataTransfer?.files ?? [])]
  if (files.length > 0) {
    const found = await Promise.allSettled(files.map(describe))
    return found.flatMap((result) => {
      if (result.status === 'fulfilled') return result.value ?? []
      logger.error('getFilesFromDropEvent:', result.reason)
      return []
    })
  }
  // What code editors put on a drag.
  const item = [...(dataTransfer?.items ?? [])].find(({ type }) => type === 'codefiles')
  if (!item) return []
  const text = await new Promise<string>((resolve) => item.getAsString(resolve))
  const found = await Promise.allSettled(readPaths(text).map((path) => window.api.file.get(path)))
  return found.flatMap((result) => (result.status === 'fulfilled' ? (result.value ?? []) : []))
}

async function describe(file: File): Promise<FileMetadata | null> {
  let path: string
  try {
    path = await window.api.file.getPathForFile(file)
  } catch (error) {
    logger.error('getFilesFromDropEvent - getPathForFile error:', error as Error)
    return null
  }
  return path ? window.api.file.get(path) : null
}

function readPaths(text: string): string[] {
  try {
    return pathsSchema.parse(JSON.parse(text))
  } catch {
    return [] // Another program's idea of a list.
  }
}
