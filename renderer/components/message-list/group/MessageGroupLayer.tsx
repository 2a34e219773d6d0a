import { memo, useCallback } from 'react'

import { cn } from '@renderer/components/kit'

import { useMessageRenderConfig } from '../context'
import type { MessageGroup } from '../groups'
import { Answer } from './Answer'
import { AnswerGroup } from './AnswerGroup'
import type { GroupLayout } from './GroupMenuBar'
import { Question } from './Question'

interface MessageGroupLayerProps {
  group: MessageGroup
  /** Chosen for this group alone. */
  layout?: GroupLayout | undefined
  onLayoutChange: (groupKey: string, layout: GroupLayout) => void
}

/** A question, or all answers to one. */
export const MessageGroupLayer = memo(function MessageGroupLayer({
  group: [key, items],
  layout,
  onLayoutChange,
}: MessageGroupLayerProps) {
  const { multiModelMessageStyle, narrowMode } = useMessageRenderConfig()
  const changeLayout = useCallback((next: GroupLayout) => onLayoutChange(key, next), [key, onLayoutChange])
  const shownLayout = layout ?? multiModelMessageStyle
  const isWide = items.length > 1 && !narrowMode && (shownLayout === 'horizontal' || shownLayout === 'grid')
  return (
    // No margins: the list adds up the heights of its groups.
    <div
      data-message-key={key}
      className={cn(
        'group/answers mx-auto flow-root w-full max-sm:px-3',
        // Lines of text read badly when they are longer; answers side by side need the room, but for the ticks beside them.
        isWide ? 'max-w-[1600px] px-10' : 'max-w-[800px] px-6',
      )}
    >
      {items.length > 1 ? (
        <AnswerGroup messages={items} layout={shownLayout} onLayoutChange={changeLayout} />
      ) : items[0]!.role === 'user' ? (
        <Question message={items[0]!} />
      ) : (
        <Answer message={items[0]!} />
      )}
    </div>
  )
})
