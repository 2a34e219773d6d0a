import { useTranslation } from 'react-i18next'

import {
  cn,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
} from '@renderer/components/kit'
import { useMessageListState, useOptionalMessageListActions } from '@renderer/components/message-list'

import { useRunAction } from '../../parts/useRunAction'
import { getFileName } from '../activity/toolActivity'
import { ABOVE_TRIGGER } from './ToolDisclosure'

interface ClickableFilePathProps {
  path: string
  displayName?: string
  /** False for a file that isn't there. */
  interactive?: boolean
}

/**
 * Opens the file beside the conversation, or else in the program that the system has for it. Its menu names the code editors
 * on this computer.
 */
export function ClickableFilePath({ path, displayName = path, interactive = true }: ClickableFilePathProps) {
  const { t } = useTranslation()
  const { openArtifactFile, openPath, openInExternalApp } = useOptionalMessageListActions() ?? {}
  const editors = useMessageListState((state) => state.externalCodeEditors) ?? []
  const run = useRunAction()
  const open = openArtifactFile ?? openPath
  if (!interactive || !open) return <span title={path}>{displayName}</span>
  const link = (
    <button
      type="button"
      title={path}
      className={cn(
        ABOVE_TRIGGER,
        'max-w-full truncate rounded-sm text-left hover:text-foreground hover:underline',
      )}
      onClick={() => run(() => open(path))}
    >
      {displayName}
    </button>
  )
  if (!openInExternalApp || editors.length === 0) return link
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>{link}</ContextMenuTrigger>
      <ContextMenuContent>
        {openPath && (
          <ContextMenuItem onSelect={() => run(() => openPath(path))}>
            {t('agent.preview_pane.default_app')}
          </ContextMenuItem>
        )}
        {editors.map((editor) => (
          <ContextMenuItem key={editor.id} onSelect={() => run(() => openInExternalApp(editor, path))}>
            {editor.name}
          </ContextMenuItem>
        ))}
      </ContextMenuContent>
    </ContextMenu>
  )
}

/** Its name alone. */
export const FilePathName = ({ path, interactive }: { path: string; interactive?: boolean }) => (
  <ClickableFilePath path={path} displayName={getFileName(path)} interactive={interactive} />
)
