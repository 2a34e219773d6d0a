import { isInlineFilePath } from '@renderer/services/files/inlineFilePath'
import type { ReactNode } from 'react'

import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { useRunAction } from '../../parts/useRunAction'

/** Code that names a file leads to it, where files can stand beside the conversation. */
export function FileMention({ text, children }: { text: string; children: ReactNode }) {
  const openArtifactFile = useOptionalMessageListActions()?.openArtifactFile
  const run = useRunAction()
  if (!openArtifactFile || !isInlineFilePath(text)) return children
  return (
    <button
      type="button"
      className="text-left wrap-anywhere select-text hover:underline"
      onClick={() => run(() => openArtifactFile(text))}
    >
      {children}
    </button>
  )
}
