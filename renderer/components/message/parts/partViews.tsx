import {
  type DataPart,
  isHiddenPart,
  isToolUIPart,
  type MessagePart,
  type PartEntry,
  readZentriMeta,
} from '@shared/data/message'
import { type ComponentType, createElement, memo } from 'react'

import { useTranslationOverlayEntry } from '@renderer/components/message-list'

import { useCitedText } from '../citations/useCitedText'
import { CompactBlock } from '../notices/CompactBlock'
import { CompactionAnchorBlock } from '../notices/CompactionAnchorBlock'
import { ConversationResetBlock } from '../notices/ConversationResetBlock'
import { CutBlock } from '../notices/CutBlock'
import { ErrorBlock } from '../notices/ErrorBlock'
import { MessageTranslate } from '../notices/MessageTranslate'
import { MissingToolsBlock } from '../notices/MissingToolsBlock'
import { ToolPartView } from '../tools/ToolPartView'
import { FileBlock, VideoBlock } from './files'
import { isReasoningMessage, isShownCall, isSubstantiveAnswerPart } from './kinds'
import { CodePartBlock, MainTextBlock } from './MainTextBlock'
import { ThinkingBlock } from './thinking/ThinkingBlock'
import type { PartViewProps } from './types'

type PartViews = {
  [Type in MessagePart['type']]?: ComponentType<PartViewProps<Extract<MessagePart, { type: Type }>>>
}

/** How each kind of part is shown. A kind that isn't here shows nothing. */
const PART_VIEWS: PartViews = {
  text: MainTextBlock,
  reasoning: ThinkingBlock,
  file: FileBlock,
  'data-code': CodePartBlock,
  'data-cut': ({ part, message }) => <CutBlock reason={part.data.reason} message={message} />,
  'data-error': ErrorPartView,
  'data-video': VideoBlock,
  'data-compact': ({ part: { data }, partId }) => (
    <CompactBlock id={partId} content={data.content} compactedContent={data.compactedContent} />
  ),
  'data-compaction-anchor': ({ part }) => <CompactionAnchorBlock data={part.data} />,
  'data-missing-tools': ({ part }) => <MissingToolsBlock serverName={part.data.serverName} />,
  'data-conversation-reset': ConversationResetBlock,
  'data-translation': TranslationPartView,
}

const findPartView = (part: MessagePart): ComponentType<PartViewProps> | undefined => {
  if (isHiddenPart(part) || (isToolUIPart(part) && !isShownCall(part))) return undefined
  return (isToolUIPart(part) ? ToolPartView : PART_VIEWS[part.type]) as
    | ComponentType<PartViewProps>
    | undefined
}

/** One part. It is drawn again only when that very part changes. */
export const PartView = memo(function PartView(props: PartViewProps) {
  const View = findPartView(props.part)
  return View ? createElement(View, props) : null
})

/** Whether a reader will see anything of it. */
export function isPotentiallyVisibleEntry({ part }: PartEntry): boolean {
  if (!findPartView(part)) return false
  switch (part.type) {
    case 'reasoning':
      return isReasoningMessage(part)
    case 'text':
    case 'data-code':
    case 'data-compact':
    case 'data-translation':
      return isSubstantiveAnswerPart(part)
    case 'file':
      return Boolean(part.url)
    case 'data-error':
    case 'data-video':
      return Object.keys(part.data ?? {}).length > 0
    default:
      return true
  }
}

function ErrorPartView({ part, partId, message }: PartViewProps<DataPart<'error'>>) {
  return (
    <ErrorBlock
      partId={partId}
      error={part.data}
      message={message}
      cachedDiagnosis={readZentriMeta(part)?.diagnosis}
    />
  )
}

/** While a translation comes, its text is ahead of the stored one. */
function TranslationPartView({ part: { data }, partId, message }: PartViewProps<DataPart<'translation'>>) {
  const coming = useTranslationOverlayEntry(message.id)
  const cited = useCitedText(message.id)
  const { content, targetLanguage } = coming ?? data
  // An empty one that nobody is at any more was left behind.
  if (!coming && !content) return null
  const block = { id: partId, status: coming ? 'streaming' : 'success', content } as const
  return <MessageTranslate block={block} lang={targetLanguage} {...cited} />
}
