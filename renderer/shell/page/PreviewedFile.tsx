import { ArrowLeftIcon, SquareArrowOutUpRightIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { FilePreview } from '@renderer/components/file-preview'
import { IconButton } from '@renderer/components/kit'

import { useOpenFilePreview } from '../navigation/useOpenFilePreview'

interface PreviewedFileProps {
  file: { fileName: string; filePath: string; refreshKey?: number }
  /** It has taken the place of a list, and leads back there. */
  coversList?: boolean
  onClose: () => void
}

/** A file that a page shows among its own things, with the way to a tab. */
export function PreviewedFile({ file, coversList = false, onClose }: PreviewedFileProps) {
  const { t } = useTranslation()
  const openInTab = useOpenFilePreview()
  const { fileName, filePath, refreshKey } = file
  const header = (
    <div className="flex items-center gap-1">
      <IconButton
        // The list that had the keyboard can't be seen.
        autoFocus={coversList}
        label={t(coversList ? 'common.back' : 'common.close')}
        onClick={onClose}
      >
        {coversList ? <ArrowLeftIcon aria-hidden /> : <XIcon aria-hidden />}
      </IconButton>
      <span title={fileName} dir="auto" className="min-w-0 flex-1 truncate text-sm">
        {fileName}
      </span>
      <IconButton label={t('common.open_in_new_tab')} onClick={() => openInTab(filePath, fileName)}>
        <SquareArrowOutUpRightIcon aria-hidden />
      </IconButton>
    </div>
  )
  return <FilePreview filePath={filePath} refreshKey={refreshKey} header={header} />
}
