import {
  type ComposerMessageToken,
  readZentriMeta,
  type TextPart,
  withoutExternalMarks,
} from '@shared/data/message'
import { createContext, use, useMemo } from 'react'

import { mergeUiProps } from '@renderer/components/kit'
import { useMessageParts, useMessageRenderConfig } from '@renderer/components/message-list'

import { ChatMarkdown } from '../markdown/ChatMarkdown'
import type { ElementProps, MarkdownComponents } from '../markdown/elements/types'
import {
  buildComposerMessageMarkdownContent,
  ComposerMessageTokenChip,
  getReadOnlyFileTokenPreviews,
  type ReadOnlyFilePreviews,
  renderComposerMessageContent,
} from './composerMessage'

interface QuestionTextProps {
  part: TextPart
  partId: string
  messageId: string
  isStreaming: boolean
}

/** What a person wrote, with the tokens in it. */
export function QuestionText({ part, partId, messageId, isStreaming }: QuestionTextProps) {
  const { renderInputMessageAsMarkdown } = useMessageRenderConfig()
  const parts = useMessageParts(messageId)
  const previews = useMemo(() => getReadOnlyFileTokenPreviews(parts), [parts])
  const snapshot = readZentriMeta(part)?.composer
  const text = snapshot ? part.text : withoutExternalMarks(part.text)
  const { markdown, tokens } = useMemo(
    () => buildComposerMessageMarkdownContent(text, snapshot, partId),
    [text, snapshot, partId],
  )
  const block = useMemo(() => ({ partId, tokens, previews }), [partId, tokens, previews])
  // People mean what they type: a "*" is a "*", and a line ends where they ended it.
  if (!renderInputMessageAsMarkdown) {
    return (
      <p
        data-ui="chat.main-text-block"
        className="wrap-anywhere whitespace-pre-wrap [unicode-bidi:plaintext]"
      >
        {renderComposerMessageContent(text, snapshot, previews)}
      </p>
    )
  }
  return (
    <TokensContext value={block}>
      <ChatMarkdown
        block={{ id: partId, status: isStreaming ? 'streaming' : 'success', content: markdown }}
        components={composerMarkdownComponents}
      />
    </TokensContext>
  )
}

interface TokensOfBlock {
  partId: string
  tokens: readonly ComposerMessageToken[]
  previews: ReadOnlyFilePreviews
}

const TokensContext = createContext<TokensOfBlock | undefined>(undefined)

interface TokenMarks {
  'data-composer-token-index'?: string
  'data-composer-token-block'?: string
}

function TokenPlace({ node: _node, ...rest }: ElementProps<'span'> & TokenMarks) {
  const block = use(TokensContext)
  const { 'data-composer-token-index': index, 'data-composer-token-block': blockId } = rest
  const token = block && blockId === block.partId ? block.tokens[Number.parseInt(index ?? '', 10)] : undefined
  if (!token) return <span {...mergeUiProps(rest, 'chat.main-text-block')} />
  return <ComposerMessageTokenChip token={token} readOnlyFilePreviews={block!.previews} />
}

const composerMarkdownComponents: MarkdownComponents = { span: TokenPlace }
