import { type ReasoningPart, readZentriMeta } from '@shared/data/message'
import { BrainIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ChatMarkdown } from '../../markdown/ChatMarkdown'
import { Disclosure } from '../disclosure/Disclosure'
import { usePlaceholderElapsedMs, withElapsed } from '../elapsed'
import type { PartViewProps } from '../types'
import { useThinkingPreview } from './useThinkingPreview'

/** What a model thought before it went on: its own words, in a quieter voice than the answer. */
export function ThinkingBlock({ part, partId, options }: PartViewProps<ReasoningPart>) {
  const isThinking = part.state === 'streaming' && !options.settleStreamingReasoning
  const isFolded = options.reasoningDisplay === 'disclosure'
  // Who was reading it when other steps joined it goes on reading.
  const [wasInFull] = useState(!isFolded)
  return (
    <Disclosure
      id={`thinking:${partId}`}
      isOpenAtFirst={wasInFull}
      summary={isFolded && <ThinkingSummary part={part} isThinking={isThinking} />}
      contentClassName={isFolded ? 'pl-5.5' : undefined}
      data-ui="chat.thinking-block"
    >
      <div className="text-muted-foreground">
        <ChatMarkdown
          block={{ id: partId, status: isThinking ? 'streaming' : 'success', content: part.text }}
        />
      </div>
    </Disclosure>
  )
}

function ThinkingSummary({ part, isThinking }: { part: ReasoningPart; isThinking: boolean }) {
  const timeText = useThinkingTimeText(part, isThinking)
  const preview = useThinkingPreview(isThinking ? part.text : '')
  return (
    <>
      <BrainIcon size={14} aria-hidden className="mr-1 shrink-0 text-icon" />
      <ThinkingEffect
        thinkingTimeText={timeText}
        trailing={
          isThinking && (
            <span className="truncate text-foreground-tertiary group-aria-expanded:hidden">{preview}</span>
          )
        }
      />
    </>
  )
}

interface ThinkingEffectProps {
  thinkingTimeText: string
  trailing?: ReactNode
}

const ThinkingEffect = ({ thinkingTimeText, trailing }: ThinkingEffectProps) => (
  <span
    data-ui="chat.thinking-effect"
    className="pointer-events-none flex min-w-0 items-center gap-2 text-sm select-none"
  >
    <span className="shrink-0 truncate">{thinkingTimeText}</span>
    {trailing}
  </span>
)

/** "Thinking · 5s", then "Reasoning · 12s"; without the time when nobody noted it. */
function useThinkingTimeText(part: ReasoningPart, isThinking: boolean): string {
  const { t } = useTranslation()
  const { startedAt, thinkingMs } = readZentriMeta(part) ?? {}
  const isCounting = isThinking && startedAt !== undefined
  const elapsed = usePlaceholderElapsedMs(isCounting, startedAt ?? 0, 1000)
  const duration = isCounting ? elapsed : thinkingMs
  const label = t(isThinking ? 'message.tools.thinkingHeader' : 'common.reasoning_content')
  return withElapsed(label, duration ?? 0, t)
}
