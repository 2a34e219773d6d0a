import { toFileUrl } from '@shared/data/file'
import type { ExternalApp } from '@shared/ipc/system'
import useSWR from 'swr'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ExternalEditors')
const NONE: readonly ExternalApp[] = []

const ASKED_AGAIN_MS = 5 * 60_000

/** The code editors on this computer that can be asked to open a file. */
export function useExternalEditors(): readonly ExternalApp[] {
  const { data = NONE } = useSWR('external-editors', () => ipcApi.request('system.detect_external_apps'), {
    dedupingInterval: ASKED_AGAIN_MS,
    revalidateOnFocus: false,
    shouldRetryOnError: false,
    onError: (error: unknown) => logger.warn('Failed to detect editors', error),
  })
  return data
}

/** "vscode://file/home/me/a%20b.txt" */
const buildEditorUrl = ({ protocol }: Pick<ExternalApp, 'protocol'>, path: string): string =>
  `${protocol}file${new URL(toFileUrl(path)).pathname}`

export const openInEditor = (editor: Pick<ExternalApp, 'protocol'>, path: string): Promise<void> =>
  window.api.shell.openExternal(buildEditorUrl(editor, path))
