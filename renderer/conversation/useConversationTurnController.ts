import type { StreamAcknowledgement } from '@shared/ipc/aiStream'
import { useCallback, useLayoutEffect, useRef, useState } from 'react'

import { toast } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { getBlockedTurnMessage } from './stream/blockedTurn'
import type { StreamRequest } from './stream/StreamDispatchService'
import { type HistoryAdapter, showReservedMessages } from './tree/useHistoryAdapter'

const logger = loggerService.withContext('useConversationTurnController')

/**
 * "draft": nothing is sent from here yet. "persisting": the conversation is being made sure of. "opening": the main
 * process was asked. "streaming": it has accepted. "ready": it has refused, and the conversation is there.
 */
export type TurnPhase = 'draft' | 'persisting' | 'opening' | 'streaming' | 'ready'

export interface TurnControllerOptions<Input, Conversation> {
  /** Where the composer belongs, such as a topic; another one begins with a draft. */
  scopeKey: string
  historyAdapter: HistoryAdapter
  /** Finds or makes the conversation; nothing when there is none to send to. */
  ensureConversation: (input: Input) => Promise<Conversation | undefined>
  buildStreamRequest: (input: Input, conversation: Conversation) => StreamRequest
  refreshMetadata?: (conversation: Conversation, acknowledgement: StreamAcknowledgement) => Promise<unknown>
}

/** Sends one turn from a composer, step by step. Keeping a second one from starting is the page's matter. */
export function useConversationTurnController<Input, Conversation>(
  options: TurnControllerOptions<Input, Conversation>,
) {
  const { scopeKey } = options
  const [turn, setTurn] = useState<{ scopeKey: string; phase: TurnPhase }>({ scopeKey, phase: 'draft' })
  const phase = turn.scopeKey === scopeKey ? turn.phase : 'draft'
  const latest = useLatest(options)
  const epoch = useRef(0)
  useLayoutEffect(() => {
    epoch.current += 1
  }, [scopeKey])

  /** Resolves to nothing when there is no conversation, and rejects when a step has failed. */
  const send = useCallback(
    async (input: Input): Promise<StreamAcknowledgement | undefined> => {
      const { scopeKey: scope, historyAdapter, refreshMetadata, ...steps } = latest.current
      const begun = epoch.current
      const setPhase = (next: TurnPhase) => {
        if (epoch.current === begun) setTurn({ scopeKey: scope, phase: next })
      }
      const refresh = (conversation: Conversation, acknowledgement: StreamAcknowledgement, after: string) => {
        refreshMetadata?.(conversation, acknowledgement).catch((error: unknown) =>
          logger.warn(`Failed to refresh conversation metadata after ${after}`, error),
        )
      }

      setPhase('persisting')
      try {
        const conversation = await steps.ensureConversation(input)
        if (conversation === undefined) {
          setPhase('draft')
          return undefined
        }
        setPhase('opening')
        const request = steps.buildStreamRequest(input, conversation)
        const acknowledgement = await ipcApi.request('ai.stream.open', request)
        if (acknowledgement.mode === 'blocked') {
          toast.error(getBlockedTurnMessage(acknowledgement))
          setPhase('ready')
          refresh(conversation, acknowledgement, 'blocked turn')
          return acknowledgement
        }
        await showReservedMessages(historyAdapter, acknowledgement)
        setPhase('streaming')
        refresh(conversation, acknowledgement, 'stream open')
        return acknowledgement
      } catch (error) {
        await historyAdapter
          .rollback()
          .catch((failure: unknown) =>
            logger.warn('Failed to rollback conversation history after stream open failure', failure),
          )
        setPhase('draft')
        throw error
      }
    },
    [latest],
  )
  return { phase, layout: phase === 'draft' ? ('draft' as const) : ('docked' as const), send }
}
