import { createFilePathHandle } from '@shared/data/file'
import {
  FileQuestionMarkIcon,
  FileWarningIcon,
  FileXIcon,
  FolderOpenIcon,
  type LucideIcon,
} from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { EmptyState } from '@renderer/components/kit'
import { safeOpen } from '@renderer/services/safeOpen'
import { tellFailure } from '@renderer/services/tellFailure'

import { FilePreviewLayout } from './layout'

type FilePreviewStateKind = 'invalid_path' | 'directory' | 'unavailable' | 'unsupported'

const textsOf = (kind: FilePreviewStateKind) => ({
  title: `file_preview.${kind}.title`,
  description: `file_preview.${kind}.description`,
})

const FILE_PREVIEW_STATE_KEYS = {
  invalid_path: textsOf('invalid_path'),
  directory: textsOf('directory'),
  unavailable: textsOf('unavailable'),
  unsupported: textsOf('unsupported'),
} satisfies Record<FilePreviewStateKind, { title: string; description: string }>

const ICONS: Record<FilePreviewStateKind, LucideIcon> = {
  invalid_path: FileXIcon,
  directory: FolderOpenIcon,
  unavailable: FileWarningIcon,
  unsupported: FileQuestionMarkIcon,
}

interface FilePreviewStateProps {
  kind: FilePreviewStateKind
  /** For what can be opened elsewhere. */
  filePath?: string
}

/** Stands where there is no file to see, and says why. */
export function FilePreviewState({ kind, filePath = '' }: FilePreviewStateProps) {
  const { t } = useTranslation()
  const { title, description } = FILE_PREVIEW_STATE_KEYS[kind]
  const open = useOpenFile(filePath)
  return (
    <FilePreviewLayout.Frame>
      <FilePreviewLayout.Content>
        <EmptyState
          icon={ICONS[kind]}
          title={t(title)}
          description={t(description)}
          className="h-full"
          {...(kind === 'unsupported' && {
            actionLabel: t('file_preview.unsupported.action'),
            onAction: open,
          })}
        />
      </FilePreviewLayout.Content>
    </FilePreviewLayout.Frame>
  )
}

interface OpenElsewhereProps {
  name: string
  filePath: string
  title: string
}

/** For a file that another program can show, but we can't. */
export function OpenElsewhere({ name, filePath, title }: OpenElsewhereProps) {
  const { t } = useTranslation()
  return (
    <div data-ui={name} role="alert" className="flex flex-1">
      <EmptyState
        icon={FileWarningIcon}
        title={title}
        description={t('file_preview.unsupported.description')}
        actionLabel={t('file_preview.unsupported.action')}
        onAction={useOpenFile(filePath)}
      />
    </div>
  )
}

function useOpenFile(filePath: string): () => void {
  return () => {
    safeOpen(createFilePathHandle(filePath)).catch((error: unknown) =>
      tellFailure(error, 'file_preview.unsupported.open_error'),
    )
  }
}
