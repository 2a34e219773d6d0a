import type { DataPart, TextPart } from '@shared/data/message'

import { useMessageRenderConfig } from '@renderer/components/message-list'

import { useCitedText } from '../citations/useCitedText'
import { ChatMarkdown } from '../markdown/ChatMarkdown'
import type { PartViewProps } from './types'

export function MainTextBlock({ part, partId, message, isStreaming }: PartViewProps<TextPart>) {
  const { text } = part
  const citations = useCitedText(message.id, part)
  const { renderInputMessageAsMarkdown, codeFancyBlock } = useMessageRenderConfig()
  // People mean what they type: a "*" is a "*", and a line ends where they ended it.
  if (message.role === 'user' && !renderInputMessageAsMarkdown) {
    return (
      <p
        data-ui="chat.main-text-block"
        className="wrap-anywhere whitespace-pre-wrap [unicode-bidi:plaintext]"
      >
        {text}
      </p>
    )
  }
  return (
    <ChatMarkdown
      block={{ id: partId, status: isStreaming ? 'streaming' : 'success', content: text }}
      {...citations}
      inlineHtmlPreviewMode={message.role === 'assistant' && codeFancyBlock}
    />
  )
}

export function CodePartBlock({ part: { data }, partId, isStreaming }: PartViewProps<DataPart<'code'>>) {
  const { content, language = '' } = data
  // A fence must be longer than all that stand in the code.
  const fence = '`'.repeat(Math.max(2, ...Array.from(content.matchAll(/`{3,}/g), ([run]) => run.length)) + 1)
  const opened = `${fence}${language}\n${content}`
  return (
    <ChatMarkdown
      block={
        isStreaming
          ? { id: partId, status: 'streaming', content: opened }
          : { id: partId, status: 'success', content: `${opened}\n${fence}` }
      }
    />
  )
}
