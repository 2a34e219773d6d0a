import type { ReactNode } from 'react'

import {
  ActiveComposerToken,
  type ComposerTokenChipProps,
  FolderComposerToken,
  LinkComposerToken,
  QuoteComposerToken,
} from './chips'
import { FileComposerToken, type ReadOnlyFilePreview } from './FileComposerToken'

interface ComposerTokenViewProps extends ComposerTokenChipProps {
  /** Of a file in a sent message. */
  readOnlyFilePreview?: ReadOnlyFilePreview
  /** In the card of a pasted text. */
  secondaryAction?: ReactNode
  /** Shows the file of a sent message. */
  onOpen?: () => void
}

/** A token by its kind, in the editor and in sent messages alike. */
export function ComposerTokenView({
  readOnlyFilePreview,
  secondaryAction,
  onOpen,
  ...chip
}: ComposerTokenViewProps) {
  switch (chip.token.kind) {
    case 'link':
      return <LinkComposerToken {...chip} />
    case 'folder':
      return <FolderComposerToken {...chip} />
    case 'quote':
      return <QuoteComposerToken {...chip} />
    case 'file':
      return (
        <FileComposerToken
          {...chip}
          readOnlyFilePreview={readOnlyFilePreview}
          secondaryAction={secondaryAction}
          onOpen={onOpen}
        />
      )
    default:
      return <ActiveComposerToken {...chip} />
  }
}
