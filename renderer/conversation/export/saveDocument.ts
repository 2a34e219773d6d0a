import type { IpcInput } from '@shared/ipc'

import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { ipcApi } from '@renderer/services/ipcApi'

import { drawDiagramsOf } from './drawings'

/** Word and PDF documents: the person is asked for a place, and told when the file is there. */
export async function saveDocument<Route extends 'export.word.from_markdown' | 'export.pdf.from_markdown'>(
  route: Route,
  document: IpcInput<Route>,
): Promise<void> {
  const drawings = await drawDiagramsOf(
    document.markdown,
    route === 'export.word.from_markdown' ? 'png' : 'svg',
  )
  if (await ipcApi.request(route, { ...document, drawings })) toast.success(i18n.t('common.saved'))
}
