import { toFileUrl } from '@shared/data/file'
import type { ExternalApp } from '@shared/ipc/system'

import { useIpcQuery } from './useIpcQuery'

const NONE: readonly ExternalApp[] = []
const ASKED_AGAIN_MS = 5 * 60_000

/** The code editors on this computer that can be asked to open a file. */
export function useExternalEditors(): readonly ExternalApp[] {
  const { data = NONE } = useIpcQuery('system.detect_external_apps', undefined, { freshFor: ASKED_AGAIN_MS })
  return data
}

/** The URL that opens a file in an editor, as in "vscode://file/home/me/a%20b.txt". */
const buildEditorUrl = ({ protocol }: Pick<ExternalApp, 'protocol'>, path: string): string =>
  `${protocol}file${new URL(toFileUrl(path)).pathname}`

export const openInEditor = (editor: Pick<ExternalApp, 'protocol'>, path: string): Promise<void> =>
  window.api.shell.openExternal(buildEditorUrl(editor, path))
