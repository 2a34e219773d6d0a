import {
  type ComposerMessageSnapshot,
  type ComposerMessageToken,
  type FilePart,
  filePartToMetadata,
  type MessagePart,
  readZentriMeta,
} from '@shared/data/message'
import type { ReactNode } from 'react'

import {
  getComposerFileTokenSourceId,
  readComposerFileTokenIdSuffix,
} from '@renderer/components/composer/tokenPolicy'
import { ComposerTokenView } from '@renderer/components/composer/tokens/ComposerTokenView'
import type { ReadOnlyFilePreview } from '@renderer/components/composer/tokens/FileComposerToken'
import {
  getDisplayComposerTokens,
  splitAtComposerTokens,
} from '@renderer/components/composer/tokens/messageTokens'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { useRunAction } from '../parts/useRunAction'

/** Sent questions with the tokens that were written into them, in the place of what they stand for. */

export type ReadOnlyFilePreviews = ReadonlyMap<string, ReadOnlyFilePreview>

interface TokenChipProps {
  token: ComposerMessageToken
  readOnlyFilePreviews?: ReadOnlyFilePreviews
}

export function ComposerMessageTokenChip({ token, readOnlyFilePreviews }: TokenChipProps) {
  const { previewFile } = useOptionalMessageListActions() ?? {}
  const run = useRunAction()
  const sourceId = token.kind === 'file' ? readComposerFileTokenIdSuffix(token.id) : undefined
  const preview = sourceId ? readOnlyFilePreviews?.get(sourceId) : undefined
  const file = preview && filePartToMetadata({ type: 'file', filename: token.label, ...preview })
  return (
    <ComposerTokenView
      token={token}
      readOnly
      readOnlyFilePreview={preview}
      onOpen={file && previewFile && (() => run(() => previewFile(file)))}
    />
  )
}

/** For text that is shown as it was typed. */
export const renderComposerMessageContent = (
  content: string,
  snapshot: ComposerMessageSnapshot | undefined,
  readOnlyFilePreviews?: ReadOnlyFilePreviews,
): ReactNode[] =>
  splitAtComposerTokens(content, getDisplayComposerTokens(snapshot)).map((stretch) =>
    stretch.type === 'text' ? (
      stretch.text
    ) : (
      <ComposerMessageTokenChip
        key={`${stretch.token.id}:${stretch.token.index}`}
        token={stretch.token}
        readOnlyFilePreviews={readOnlyFilePreviews}
      />
    ),
  )

/** For text that is shown as Markdown: each token is an empty element, which its view replaces by the chip. */
export function buildComposerMessageMarkdownContent(
  content: string,
  snapshot: ComposerMessageSnapshot | undefined,
  blockId: string,
): { markdown: string; tokens: ComposerMessageToken[] } {
  const tokens = getDisplayComposerTokens(snapshot)
  const markdown = splitAtComposerTokens(content, tokens)
    .map((stretch) =>
      stretch.type === 'text'
        ? stretch.text
        : `<span data-composer-token-index="${stretch.position}" data-composer-token-block="${blockId}"></span>`,
    )
    .join('')
  return { markdown, tokens }
}

// ---- files that the text shows already ----------------------------------------------------------------------

export function getReadOnlyFileTokenPreviews(parts: readonly MessagePart[]): ReadOnlyFilePreviews {
  const previews = new Map<string, ReadOnlyFilePreview>()
  for (const part of parts) {
    if (part.type !== 'file') continue
    const meta = readZentriMeta(part)
    const sourceId = getComposerFileTokenSourceId(meta)
    if (!sourceId) continue
    const { url, mediaType } = part
    const { composerFileKind } = meta!
    previews.set(sourceId, { url, mediaType, ...(composerFileKind && { composerFileKind }) })
  }
  return previews
}

interface VisibleFileToken {
  sourceId?: string
  names: ReadonlySet<string>
}

const getVisibleComposerFileTokens = (parts: readonly MessagePart[]): VisibleFileToken[] =>
  parts.flatMap((part) => {
    const snapshot = part.type === 'text' ? readZentriMeta(part)?.composer : undefined
    if (part.type !== 'text' || !snapshot) return []
    return splitAtComposerTokens(part.text, getDisplayComposerTokens(snapshot)).flatMap((stretch) => {
      if (stretch.type !== 'token' || stretch.token.kind !== 'file') return []
      const { id, label, payload } = stretch.token
      const names = [label, payload?.name, payload?.origin_name].filter((name) => name !== undefined)
      return [{ sourceId: readComposerFileTokenIdSuffix(id), names: new Set(names) }]
    })
  })

/** The files of a question that a chip in its text stands for; each chip stands for one. */
export function getFilesShownAsTokens(parts: readonly MessagePart[]): ReadonlySet<FilePart> {
  const tokens = new Set(getVisibleComposerFileTokens(parts))
  const files = tokens.size > 0 ? parts.filter((part) => part.type === 'file') : []
  const shown = new Set<FilePart>()
  const take = (file: FilePart, isMeant: (token: VisibleFileToken) => boolean) => {
    const token = [...tokens].find(isMeant)
    if (!token) return
    tokens.delete(token)
    shown.add(file)
  }
  for (const file of files) {
    const sourceId = getComposerFileTokenSourceId(readZentriMeta(file))
    const isOnlyOne = files.filter(({ filename }) => filename === file.filename).length === 1
    if (sourceId && [...tokens].some((token) => token.sourceId === sourceId)) {
      take(file, (token) => token.sourceId === sourceId)
    } else if (isOnlyOne && file.filename) take(file, ({ names }) => names.has(file.filename!))
  }
  return shown
}
