import { toFileUrl } from '@shared/data/file'

import { loggerService } from '@renderer/services/LoggerService'

import { useReadOnce } from '../useReadOnce'

const logger = loggerService.withContext('GeneratedImages')

/** Kept pictures as addresses that this window can show; those that are gone are left out. */
export function useGeneratedImageUrls(fileIds: readonly string[]): { urls: string[]; isLoading: boolean } {
  const key = fileIds.length > 0 ? ['generated-images', ...fileIds] : undefined
  const { data: urls = [], isLoading } = useReadOnce(key, async () => {
    const found = await Promise.all(fileIds.map(findAddress))
    return found.filter((url) => url !== undefined)
  })
  return { urls, isLoading }
}

async function findAddress(id: string): Promise<string | undefined> {
  try {
    return window.api.file.addressOf(toFileUrl(await window.api.file.getPhysicalPath({ id })))
  } catch (error) {
    logger.warn('A generated image could not be found', { id, error })
    return undefined
  }
}
