import { getToolCallId, type ToolPart } from '@shared/data/message'
import { BrainIcon, WrenchIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { DotsLoader } from '@renderer/components/kit'

import { Disclosure } from '../disclosure/Disclosure'
import { getToolLabel, getToolSubject } from './describeCall'

interface ToolBlockGroupProps {
  toolParts: readonly ToolPart[]
  isOpenAtFirst?: boolean
  /** Its last step is being taken now. */
  isLiveProgress: boolean
  /** That step is a thought. */
  isThinking: boolean
  children: ReactNode
}

/** Steps that a model took in a row. */
export function ToolBlockGroup({
  toolParts,
  isOpenAtFirst,
  isLiveProgress,
  isThinking,
  children,
}: ToolBlockGroupProps) {
  const { t } = useTranslation()
  const Glyph = isThinking ? BrainIcon : WrenchIcon
  const latest = toolParts.at(-1)!
  return (
    <Disclosure
      id={`tool-group:${getToolCallId(toolParts[0]!)}`}
      isOpenAtFirst={isOpenAtFirst}
      data-ui="chat.tool-block-group.child-tool-group"
      contentClassName="flex flex-col gap-2 pt-1 pl-5.5"
      summary={
        <span className="flex min-w-0 items-center gap-2">
          <Glyph size={14} aria-hidden className="shrink-0 text-icon" />
          {isThinking ? (
            t('message.tools.thinkingHeader')
          ) : isLiveProgress || toolParts.length === 1 ? (
            <>
              <span className="shrink-0">{getToolLabel(latest)}</span>
              <span className="truncate text-foreground-tertiary">{getToolSubject(latest)}</span>
            </>
          ) : (
            t('message.tools.groupHeader', { count: toolParts.length })
          )}
          {isLiveProgress && <DotsLoader size={3} speed={0.8} />}
        </span>
      }
    >
      {children}
    </Disclosure>
  )
}
