import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAgent } from '@renderer/hooks/agents'
import { useAssistantApiById } from '@renderer/hooks/assistants'
import { useQuery } from '@renderer/hooks/dataApi'
import { useLatest } from '@renderer/hooks/useLatest'
import { OPEN_MAIN_ROUTE_EVENT } from '@renderer/services/openRoute'
import { tellFailure } from '@renderer/services/tellFailure'

import { DIALOG_CLOSE_DURATION_MS } from '../../kit'
import { AgentEditDialog } from './agent/AgentEditDialog'
import { AssistantEditDialog } from './assistant/AssistantEditDialog'
import type { ResourceEditTarget } from './editTarget'

interface ResourceEditDialogHostProps {
  target: ResourceEditTarget
  /** The dialog is gone, and its target may go, too. */
  onClosed: (target: ResourceEditTarget) => void
}

/** Reads what is to be edited and shows its dialog. */
export function ResourceEditDialogHost({ target, onClosed }: ResourceEditDialogHostProps) {
  const [closedTarget, setClosedTarget] = useState<ResourceEditTarget>()
  const open = closedTarget !== target
  useEffect(() => {
    if (open) return
    // It fades out with what it shows.
    const timer = setTimeout(() => onClosed(target), DIALOG_CLOSE_DURATION_MS)
    return () => clearTimeout(timer)
  }, [open, onClosed, target])
  useEffect(() => {
    // It lies over the whole window, and would hide the place to which one of its links leads.
    const close = () => setClosedTarget(target)
    window.addEventListener(OPEN_MAIN_ROUTE_EVENT, close)
    return () => window.removeEventListener(OPEN_MAIN_ROUTE_EVENT, close)
  }, [target])
  const dialog = {
    target,
    open,
    onOpenChange: (isOpen: boolean) => setClosedTarget(isOpen ? undefined : target),
  }
  return target.kind === 'assistant' ? (
    <AssistantEditDialogHost key={target.id} {...dialog} />
  ) : (
    <AgentEditDialogHost key={target.id} {...dialog} />
  )
}

interface EntityHostProps {
  target: ResourceEditTarget
  open: boolean
  onOpenChange: (isOpen: boolean) => void
}

function AssistantEditDialogHost({ target: { id, initialTab }, ...dialog }: EntityHostProps) {
  const { assistant, error, refetch } = useAssistantApiById(id)
  const isFresh = useIsFresh(refetch)
  useLoadFailure('assistant', id, error)
  return (
    <AssistantEditDialog {...dialog} assistant={isFresh ? assistant : undefined} initialTab={initialTab} />
  )
}

function AgentEditDialogHost({ target: { id, initialTab }, ...dialog }: EntityHostProps) {
  const { agent, error: agentError, refetch } = useAgent(id)
  const {
    data: skills,
    error: skillError,
    refetch: refetchSkills,
  } = useQuery('/skills', { query: { agentId: id } })
  const isFresh = useIsFresh(refetch, refetchSkills)
  useLoadFailure('agent', id, agentError ?? skillError)
  return (
    <AgentEditDialog
      {...dialog}
      agent={isFresh ? agent : undefined}
      skills={skills}
      initialTab={initialTab}
    />
  )
}

/** An editor keeps what it begins with, and what is cached may be older than the last changes. */
function useIsFresh(...refetches: (() => Promise<unknown>)[]): boolean {
  const [isFresh, setIsFresh] = useState(false)
  const latest = useLatest(refetches)
  useEffect(() => {
    void Promise.allSettled(latest.current.map((refetch) => refetch())).then(() => setIsFresh(true))
  }, [latest])
  return isFresh
}

function useLoadFailure(kind: ResourceEditTarget['kind'], id: string, error: Error | undefined): void {
  const { t } = useTranslation()
  useEffect(() => {
    if (!error) return
    tellFailure(error, 'chat.message.actions.failed', `Failed to load ${kind} for edit dialog`, { id })
  }, [kind, id, error, t])
}
