import { type AbsoluteFilePath, createFilePathHandle } from '@shared/data/file'
import { PencilIcon } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ipcApi } from '@renderer/services/ipcApi'

import { FilePreviewPluginRenderer } from './FilePreviewPluginRenderer'
import { FilePreviewState } from './FilePreviewState'
import { FilePreviewLayout, FilePreviewLoading } from './layout'
import { getFilePreviewFileName, normalizeFilePreviewPath } from './paths'
import { choosePlugin, type FilePreviewType } from './plugins'
import { TextFileEditor } from './text/TextFileEditor'
import {
  FilePreviewToolbar,
  FilePreviewToolbarButton,
  FilePreviewToolbarPortalHost,
  FilePreviewToolbarPortalProvider,
} from './toolbar'
import { useLoaded } from './useLoaded'

interface FilePreviewProps {
  /** Absolute. */
  filePath: string
  /** What people call it, if that isn't its name on the disk. */
  fileName?: string
  /** Stands above the file, beside its tools; without one there is no header. */
  header?: ReactNode
  /** Another number shows the file as it is now. */
  refreshKey?: number
  type?: FilePreviewType
  /** Offers to change it here, if it is a text. */
  isEditable?: boolean
}

/** Shows any file of this computer as what it is, and says so where it can't. */
export function FilePreview({
  filePath,
  fileName,
  header,
  refreshKey = 0,
  type = 'file',
  isEditable = false,
}: FilePreviewProps) {
  const path = useMemo(() => tryNormalize(filePath), [filePath])
  return (
    <FilePreviewShell header={header}>
      {path === null ? (
        <FilePreviewState kind="invalid_path" />
      ) : (
        <FileView
          path={path}
          fileName={fileName ?? getFilePreviewFileName(path)}
          refreshKey={refreshKey}
          type={type}
          isEditable={isEditable}
        />
      )}
    </FilePreviewShell>
  )
}

function tryNormalize(path: string): AbsoluteFilePath | null {
  try {
    return normalizeFilePreviewPath(path)
  } catch {
    return null // The state of the preview says so.
  }
}

interface FileViewProps {
  path: AbsoluteFilePath
  fileName: string
  refreshKey: number
  type: FilePreviewType
  isEditable: boolean
}

function FileView({ path, fileName, refreshKey, type, isEditable }: FileViewProps) {
  const { t } = useTranslation()
  const [isEdited, setIsEdited] = useState(false)
  const found = useLoaded(`${path}\0${refreshKey}`, () =>
    ipcApi.request('file.get_metadata', createFilePathHandle(path)),
  )
  const editButton = (
    <FilePreviewToolbar aria-label={t('common.edit')} isLast>
      <FilePreviewToolbarButton
        label={t('common.edit')}
        pressed={isEdited}
        onClick={() => setIsEdited(!isEdited)}
      >
        <PencilIcon />
      </FilePreviewToolbarButton>
    </FilePreviewToolbar>
  )
  // Each time that it is stored, the file is another one.
  if (isEdited) {
    return (
      <>
        {editButton}
        <TextFileEditor filePath={path} changedAt={refreshKey} />
      </>
    )
  }
  if (found.status === 'loading') return <FilePreviewLoading />
  const metadata = found.status === 'ready' ? found.value : null
  if (!metadata) return <FilePreviewState kind="unavailable" />
  if (metadata.kind === 'directory') return <FilePreviewState kind="directory" />
  const plugin = choosePlugin(path, metadata)
  if (!plugin) return <FilePreviewState kind="unsupported" filePath={path} />
  return (
    <>
      <FilePreviewPluginRenderer
        plugin={plugin}
        filePath={path}
        fileName={fileName}
        metadata={metadata}
        refreshKey={refreshKey}
        type={type}
      />
      {isEditable && metadata.type === 'text' && editButton}
    </>
  )
}

interface FilePreviewShellProps {
  header?: ReactNode
  children: ReactNode
}

function FilePreviewShell({ header, children }: FilePreviewShellProps) {
  if (header === undefined) return children
  return (
    <FilePreviewToolbarPortalProvider>
      <FilePreviewLayout.Frame>
        <div
          data-ui="ui.file-preview-shell.file-preview-header"
          data-testid="file-preview-header"
          // Where both have no room beside each other, the tools stand below the name.
          className="flex min-h-(--navbar-height) shrink-0 flex-wrap items-center gap-x-2 border-b px-3 py-1"
        >
          <div className="min-w-0 flex-1 basis-44">{header}</div>
          <FilePreviewToolbarPortalHost />
        </div>
        <div className="min-h-0 flex-1 overflow-hidden">{children}</div>
      </FilePreviewLayout.Frame>
    </FilePreviewToolbarPortalProvider>
  )
}
