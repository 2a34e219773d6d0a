import type { DataPart, TextPart } from '@shared/data/message'

import { useMessageRenderConfig } from '@renderer/components/message-list'

import { useCitedText } from '../citations/useCitedText'
import { ChatMarkdown } from '../markdown/ChatMarkdown'
import { QuestionText } from '../question/QuestionText'
import type { PartViewProps } from './types'

export function MainTextBlock({ part, partId, message, isStreaming }: PartViewProps<TextPart>) {
  return message.role === 'user' ? (
    <QuestionText part={part} partId={partId} messageId={message.id} isStreaming={isStreaming} />
  ) : (
    <AnswerText part={part} partId={partId} message={message} isStreaming={isStreaming} />
  )
}

function AnswerText({ part, partId, message, isStreaming }: Omit<PartViewProps<TextPart>, 'options'>) {
  const { codeFancyBlock } = useMessageRenderConfig()
  return (
    <ChatMarkdown
      block={{ id: partId, status: isStreaming ? 'streaming' : 'success', content: part.text }}
      {...useCitedText(message.id, part)}
      inlineHtmlPreviewMode={codeFancyBlock}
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
