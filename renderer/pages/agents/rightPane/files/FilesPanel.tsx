import type { AgentWorkspace } from '@shared/data/agent'
import { createFilePathHandle, dirnameSimple } from '@shared/data/file'
import { nameOfPath } from '@shared/utils/nameOfPath'
import { ArrowLeftIcon, ExternalLinkIcon } from 'lucide-react'
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { FilePreview } from '@renderer/components/file-preview'
import { cn, IconButton, say } from '@renderer/components/kit'
import { useDirectoryTree } from '@renderer/hooks/directoryTree'
import { safeOpen } from '@renderer/services/safeOpen'
import { tellFailure } from '@renderer/services/tellFailure'

import { FileTree } from './FileTree'

interface FilesPanelProps {
  workspace: AgentWorkspace
  /** The one that is looked at. */
  file: string | undefined
  onFileChange: (path: string | undefined) => void
}

/** The folder of a session, or one of its files. The tree stays as it was meanwhile. */
export function FilesPanel({ workspace, file, onFileChange }: FilesPanelProps) {
  const tree = useRef<HTMLDivElement>(null)
  return (
    <div className="relative h-full">
      {file !== undefined && (
        <OpenFile key={file} path={file} tree={tree} onClose={() => onFileChange(undefined)} />
      )}
      {/* It keeps its size and with that its rows, to one of which the keyboard comes back. */}
      <div ref={tree} className={cn('h-full', file !== undefined && 'invisible absolute inset-0')}>
        <FileTree workspace={workspace} onOpen={onFileChange} />
      </div>
    </div>
  )
}

interface OpenFileProps {
  path: string
  tree: RefObject<HTMLElement | null>
  onClose: () => void
}

function OpenFile({ path, tree, onClose }: OpenFileProps) {
  const { t } = useTranslation()
  const back = useRef<HTMLButtonElement>(null)
  const name = nameOfPath(path)
  useLayoutEffect(() => {
    // Who has chosen it in the tree goes on here.
    if (!tree.current?.contains(document.activeElement)) return
    back.current?.focus()
    // Screen readers are silent about a button that takes over from what is hidden.
    say(name)
  }, [tree, name])
  const { root } = useDirectoryTree(dirnameSimple(path), {
    maxDepth: 1,
    respectGitignore: false,
    includeHidden: true,
    withStats: true,
  })
  return (
    <FilePreview
      filePath={path}
      isEditable
      // A file that the agent writes again is shown anew.
      refreshKey={root?.children.get(name)?.stats?.mtime}
      header={
        <span className="flex min-w-0 flex-1 items-center gap-1 text-sm">
          <IconButton ref={back} label={t('common.back')} onClick={onClose}>
            <ArrowLeftIcon />
          </IconButton>
          <span className="min-w-0 flex-1 truncate" title={path}>
            {name}
          </span>
          <IconButton
            label={t('agent.preview_pane.default_app')}
            onClick={() => {
              safeOpen(createFilePathHandle(path)).catch(tellFailure)
            }}
          >
            <ExternalLinkIcon />
          </IconButton>
        </span>
      }
    />
  )
}
