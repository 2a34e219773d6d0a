import { cn } from '@renderer/components/kit'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { useRunAction } from '../../parts/useRunAction'
import { getFileName } from '../activity/toolActivity'
import { ABOVE_TRIGGER } from './ToolDisclosure'

interface ClickableFilePathProps {
  path: string
  displayName?: string
  /** False for a file that isn't there. */
  interactive?: boolean
}

/** Opens the file beside the conversation, or else in the program that the system has for it. */
export function ClickableFilePath({ path, displayName = path, interactive = true }: ClickableFilePathProps) {
  const { openArtifactFile, openPath } = useOptionalMessageListActions() ?? {}
  const run = useRunAction()
  const open = openArtifactFile ?? openPath
  if (!interactive || !open) return <span title={path}>{displayName}</span>
  return (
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
}

/** Its name alone. */
export const FilePathName = ({ path, interactive }: { path: string; interactive?: boolean }) => (
  <ClickableFilePath path={path} displayName={getFileName(path)} interactive={interactive} />
)
