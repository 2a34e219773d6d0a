import { type ReactNode, useId } from 'react'

import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'
import { classifyTurn } from '@renderer/services/turnState'

import { stopFollowups } from '../followups/useFollowupQueue'
import { PauseButton } from '../surface/SendMessageButton'

interface RequestFrameProps {
  topicId: string
  title: string
  children: ReactNode
  'data-ui': string
}

/** What stands in the composer's place, as wide as the messages above it. */
export function RequestFrame({ topicId, title, children, ...rest }: RequestFrameProps) {
  const titleId = useId()
  return (
    <div className="overflow-hidden [scrollbar-gutter:stable_both-edges]">
      <div className="mx-auto w-full max-w-[800px] px-6 pb-5 max-sm:px-3">
        <section
          {...rest}
          aria-labelledby={titleId}
          className="relative flex flex-col gap-2 rounded-2xl border border-input bg-field p-2 shadow-md"
        >
          <h4 id={titleId} className="flex h-7 items-center px-3 pr-10 text-xs text-muted-foreground">
            {title}
          </h4>
          {children}
          {/* Behind the answers, so that Tab and Enter don't end the work. */}
          <div className="absolute top-2 right-2 flex h-7 items-center text-xs text-muted-foreground">
            <StopButton topicId={topicId} />
          </div>
        </section>
      </div>
    </div>
  )
}

/** The composer's own lies behind the request. Nobody works any more on what was asked before a restart. */
function StopButton({ topicId }: { topicId: string }) {
  const isTurnActive = useTopicStreamSlice(topicId, (turn) => classifyTurn(turn?.status).isTurnActive)
  const stop = () => {
    stopFollowups(topicId)
    ipcApi
      .request('ai.stream.abort', { topicId })
      .catch((error: unknown) => tellFailure(error, 'chat.message.actions.failed'))
  }
  return isTurnActive && <PauseButton isMinor onPause={stop} />
}
