import { createFilePathHandle } from '@shared/data/file'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { writeComposerRichClipboardContent } from '@renderer/components/composer/clipboard'
import { copyImage } from '@renderer/components/image-preview'
import { copyBy, copyText, toast } from '@renderer/components/kit'
import { readTable } from '@renderer/components/message/selection'
import { openInEditor } from '@renderer/hooks/externalEditors'
import { ipcApi } from '@renderer/services/ipcApi'
import { safeOpen } from '@renderer/services/safeOpen'
import { telling } from '@renderer/services/tellFailure'

import type { MessageListActions } from '../types'

type RichContent = Parameters<NonNullable<MessageListActions['copyRichContent']>>[0]

/** What messages can do on every page: copy, save, open things, tell the user something. */
export function useMessagePlatformActions() {
  const { t } = useTranslation()
  return useMemo(() => {
    return {
      copyText,
      copyRichContent: (content: RichContent, options?: { successMessage?: string }) =>
        copyBy(() => writeComposerRichClipboardContent({ html: '', customFormats: {}, ...content }), options),
      copyImage,
      exportTableAsExcel: telling(async (table: HTMLTableElement) => {
        const { rows } = readTable(table)
        const fileName = readHeadingAbove(table) || t('message.table.file_name')
        if (await ipcApi.request('export.excel.from_table', { rows, fileName }))
          toast.success(t('common.saved'))
      }),
      openPath: telling((path: string) => safeOpen(createFilePathHandle(path))),
      openInExternalApp: telling(openInEditor),
      openExternalUrl: telling((url: string) => ipcApi.request('system.shell.open_website', url)),
      notifySuccess: (text: string) => void toast.success(text),
      notifyWarning: (text: string) => void toast.warning(text),
      notifyError: (text: string) => void toast.error(text),
    } satisfies MessageListActions
  }, [t])
}

/** What the table is about: files that are all called "Table" would take each other's place. */
function readHeadingAbove(table: HTMLTableElement): string | undefined {
  const headings = Array.from(
    table.closest('.markdown')?.querySelectorAll<HTMLElement>('h1, h2, h3, h4, h5, h6') ?? [],
  )
  const isAbove = (heading: HTMLElement) =>
    heading.compareDocumentPosition(table) & Node.DOCUMENT_POSITION_FOLLOWING
  return headings.findLast(isAbove)?.innerText.trim()
}
