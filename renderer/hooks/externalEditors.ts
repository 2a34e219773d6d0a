import { toFileUrl } from '@shared/data/file'
import type { ExternalApp } from '@shared/ipc/system'
import { useEffect, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ExternalEditors')
const NONE: readonly ExternalApp[] = []

/** The code editors on this computer that can be asked to open a file. */
export function useExternalEditors(): readonly ExternalApp[] {
  const [editors, setEditors] = useState(NONE)
  useEffect(() => {
    ipcApi
      .request('system.detect_external_apps')
      .then(setEditors, (error: unknown) => logger.warn('Failed to detect editors', error))
  }, [])
  return editors
}

/** "vscode://file/home/me/a%20b.txt" */
export const buildEditorUrl = ({ protocol }: Pick<ExternalApp, 'protocol'>, path: string): string =>
  `${protocol}file${new URL(toFileUrl(path)).pathname}`
