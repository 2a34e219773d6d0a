import { type PartEntry, type ToolPart } from '@shared/data/message'
import { BrainIcon } from 'lucide-react'
import { createElement, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { DotsLoader } from '@renderer/components/kit'

import { Disclosure } from '../parts/disclosure/Disclosure'
import { getPartId } from '../parts/entries'
import { getToolGroupSemanticTitle } from './activity/toolActivity'
import { getToolContentIcon } from './activity/toolLooks'
import { getToolResponse } from './partResponses'
import { UndoneCalls } from './pieces/UndoneCalls'
import { hasFailed } from './toolResponse'

interface ToolBlockGroupProps {
  messageId: string
  /** The calls among the steps; at least one. */
  calls: readonly PartEntry<ToolPart>[]
  isOpenAtFirst?: boolean
  /** Its last step is being taken now. */
  isLiveProgress: boolean
  /** That step is a thought. */
  isThinking: boolean
  /** Nobody is at work any more. */
  isRunOver?: boolean
  children: ReactNode
}

/** Steps that a model took in a row: one line that says what the last one does, or did. */
export function ToolBlockGroup({
  messageId,
  calls,
  isOpenAtFirst,
  isLiveProgress,
  isThinking,
  isRunOver,
  children,
}: ToolBlockGroupProps) {
  const { t } = useTranslation()
  const read = ({ part, index }: PartEntry<ToolPart>) =>
    getToolResponse(part, getPartId(messageId, index), isRunOver)
  const latest = read(calls.at(-1)!)
  const icon = isThinking ? BrainIcon : getToolContentIcon(latest.tool, latest.arguments)
  const isSummary = !isLiveProgress && calls.length > 1
  const isSaid = isThinking || (!isSummary && latest.tool.type === 'mcp' && hasFailed(latest))
  return (
    <Disclosure
      id={`tool-group:${calls[0]!.part.toolCallId || getPartId(messageId, calls[0]!.index)}`}
      isOpenAtFirst={isOpenAtFirst}
      data-ui="chat.tool-block-group.child-tool-group"
      contentClassName="flex flex-col gap-2 pt-1 pl-5.5"
      summary={
        <span className="flex min-w-0 items-center gap-2">
          {createElement(icon, { size: 14, 'aria-hidden': true, className: 'shrink-0 text-icon' })}
          <span className="truncate">
            {isThinking
              ? t('message.tools.thinkingHeader')
              : isSummary
                ? t('message.tools.groupHeader', { count: calls.length })
                : getToolGroupSemanticTitle(latest, t)}
          </span>
          {isLiveProgress && <DotsLoader size={3} speed={0.8} />}
        </span>
      }
      closedAside={!isSaid && <UndoneCalls calls={isSummary ? calls.map(read) : [latest]} />}
    >
      {children}
    </Disclosure>
  )
}
