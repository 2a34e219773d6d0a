import { decodeIfPossible } from '@shared/utils/decodeIfPossible'
import type { ReactNode } from 'react'

import { cn } from '@renderer/components/kit'
import { useOptionalMessageListActions } from '@renderer/components/message-list'
import { isInlineFilePath } from '@renderer/services/files/inlineFilePath'

import { useRunAction } from '../../parts/useRunAction'

/** Code that names a file leads to it, where files can stand beside the conversation. */
export const FileMention = ({ text, children }: { text: string; children: ReactNode }) => (
  <OpensFile path={isInlineFilePath(text) ? text : undefined}>{children}</OpensFile>
)

/** So does a link without a server. */
export function FileLink({ href, children }: { href: string; children: ReactNode }) {
  const [address = ''] = href.split(/[?#]/, 1)
  const isFile = address !== '' && !/^(?:\/\/|[a-z][a-z\d+.-]*:)/i.test(address)
  return (
    <OpensFile path={isFile ? decodeIfPossible(address) : undefined} className="text-link">
      {children}
    </OpensFile>
  )
}

interface OpensFileProps {
  path: string | undefined
  className?: string
  children: ReactNode
}

function OpensFile({ path, className, children }: OpensFileProps) {
  const openArtifactFile = useOptionalMessageListActions()?.openArtifactFile
  const run = useRunAction()
  if (!openArtifactFile || path === undefined) return children
  return (
    <button
      type="button"
      className={cn('text-left wrap-anywhere select-text hover:underline', className)}
      onClick={() => run(() => openArtifactFile(path))}
    >
      {children}
    </button>
  )
}
