import { type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'
import { CircleAlertIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { DotsLoader } from '@renderer/components/kit'
import { ResourceListActionContextMenu, ResourceListMoreButton } from '@renderer/components/resource-actions'
import {
  getEntityRailTrailingActionPaddingClassName,
  ResourceList,
  useResourceListActions,
  useResourceListRowState,
} from '@renderer/components/resource-list'
import { useTopicStreamStatus } from '@renderer/hooks/topics'

import { runSessionAction, type SessionAction } from './useSessionMenu'

/** The same functions for all rows and for good. */
export interface SessionRowActions {
  getActions: (session: AgentSession, startRename: () => void) => readonly SessionAction[]
  remove: (session: AgentSession) => void
}

export function SessionRow({ session, actions }: { session: AgentSession; actions: SessionRowActions }) {
  const { t } = useTranslation()
  const { selected, renaming } = useResourceListRowState(session.id)
  const { startRename } = useResourceListActions()
  const name = session.name || t('agent.session.new')
  const rename = () => startRename(session.id)
  const getActions = () => actions.getActions(session, rename)
  return (
    <ResourceListActionContextMenu itemId={session.id} getActions={getActions} onAction={runSessionAction}>
      <ResourceList.Item
        item={session}
        data-session={session.id}
        aria-label={name}
        aria-current={selected ? 'page' : undefined}
        onDoubleClick={rename}
        onKeyDown={(event) => {
          if (event.target !== event.currentTarget) return
          if (event.key === 'F2') rename()
          else if (event.key === 'Delete') actions.remove(session)
        }}
      >
        {renaming ? (
          <ResourceList.RenameField item={session} aria-label={t('common.rename')} />
        ) : (
          <>
            <ResourceList.ItemTitle className={getEntityRailTrailingActionPaddingClassName(1)}>
              {name}
            </ResourceList.ItemTitle>
            <SessionStreamIndicator sessionId={session.id} isActive={selected} />
            <ResourceList.ItemActions>
              <ResourceListMoreButton getActions={getActions} onAction={runSessionAction} name={name} />
            </ResourceList.ItemActions>
          </>
        )}
      </ResourceList.Item>
    </ResourceListActionContextMenu>
  )
}

/** Whether the agent works, has failed, or has finished and nobody looked. Gives way to the buttons of the row. */
function SessionStreamIndicator({ sessionId, isActive }: { sessionId: string; isActive: boolean }) {
  const { t } = useTranslation()
  const { status, isPending, isFulfilled } = useTopicStreamStatus(buildAgentSessionTopicId(sessionId))
  const state = isPending
    ? { label: t('message.tools.status.running'), sign: <DotsLoader size={3} /> }
    : status === 'error'
      ? {
          label: t('message.tools.status.error'),
          sign: <CircleAlertIcon size={14} className="text-destructive" />,
        }
      : isFulfilled && !isActive
        ? {
            label: t('message.tools.status.done'),
            sign: <span className="block size-1.5 rounded-full bg-success" />,
          }
        : undefined
  if (!state) return null
  return (
    <span
      role="img"
      aria-label={state.label}
      data-ui="agents.session-stream-indicator.img"
      className="shrink-0 group-focus-within/item:invisible group-hover/item:invisible"
    >
      {state.sign}
    </span>
  )
}
