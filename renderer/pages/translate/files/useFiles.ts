import type { FileMetadata } from '@shared/data/file'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'

/** The dialogs of some systems can't show longer lists. */
const MAX_FILTER_EXTENSIONS = 20

/** Lets the user choose files of some kinds, one dialog at a time. */
export function useFiles({ extensions = ['*'] }: { extensions?: readonly string[] } = {}) {
  const { t } = useTranslation()
  const [files, setFiles] = useState<FileMetadata[]>([])
  const [selecting, setSelecting] = useState(false)
  const isOpen = useRef(false)

  const onSelectFile = async ({ multipleSelections = true } = {}): Promise<FileMetadata[]> => {
    if (isOpen.current) return []
    const isLong = extensions.length > MAX_FILTER_EXTENSIONS
    isOpen.current = true
    setSelecting(true)
    let chosen: FileMetadata[] | undefined
    try {
      chosen = await window.api.file.select({
        properties: multipleSelections ? ['openFile', 'multiSelections'] : ['openFile'],
        filters: [
          {
            name: 'Files',
            extensions: isLong ? ['*'] : extensions.map((extension) => extension.replace(/^\./, '')),
          },
        ],
      })
    } finally {
      isOpen.current = false
      setSelecting(false)
    }
    if (!chosen?.length) return []
    const kept = isLong ? chosen.filter(({ ext }) => extensions.includes(ext.toLowerCase())) : chosen
    if (kept.length > 0) setFiles((known) => [...known, ...kept])
    const count = chosen.length - kept.length
    if (count > 0) toast.info(t('chat.input.file_not_supported_count', { count }))
    return kept
  }
  return { files, selecting, setFiles, onSelectFile, clearFiles: () => setFiles([]) }
}
