import { FILE_TYPE, imageExts } from '@shared/data/file'
import { PaperclipIcon } from 'lucide-react'
import { useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { tellFailure } from '@renderer/services/tellFailure'

import { attachFiles } from '../attachments/attachFiles'
import type { ComposerEditor } from '../editor/ComposerEditor'
import type { ComposerTool } from '../panel/items'

/** Longer lists of extensions are no help in a dialog. */
const MOST_EXTENSIONS = 20

/** Files from a dialog. */
export function useAttachmentTool(supportedExts: readonly string[]): ComposerTool {
  const { t } = useTranslation()
  const isOpen = useRef(false)
  return useMemo(() => {
    const choose = async (editor: ComposerEditor) => {
      if (isOpen.current) return
      isOpen.current = true
      const isShort = supportedExts.length <= MOST_EXTENSIONS
      const extensions = isShort ? supportedExts.map((ext) => ext.replace('.', '')) : ['*']
      try {
        const files = await window.api.file.select({
          properties: ['openFile', 'multiSelections'],
          filters: [{ name: 'Files', extensions }],
        })
        editor.focus()
        if (files) attachFiles(editor, files, supportedExts)
      } catch (error) {
        tellFailure(error)
      } finally {
        isOpen.current = false
      }
    }
    const readsImages = supportedExts.includes(imageExts[0]!)
    return {
      id: 'attachment',
      label: t('chat.input.upload.attachment'),
      description: readsImages ? undefined : t('chat.input.upload.document_only'),
      searchAliases: ['upload attachment', FILE_TYPE.IMAGE, 'file'],
      icon: <PaperclipIcon aria-hidden />,
      isDisabled: supportedExts.length === 0,
      run: ({ editor }) => void choose(editor),
    }
  }, [supportedExts, t])
}
