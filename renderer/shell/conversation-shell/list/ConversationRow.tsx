import { isAgentSessionTopic } from '@shared/data/agent'
import { CircleAlertIcon } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import {
  type ResolvedAction,
  ResourceListActionContextMenu,
  ResourceListMoreButton,
} from '@renderer/components/action-menus'
import {
  getEntityRailTrailingActionPaddingClassName,
  ResourceList,
  useResourceListActions,
  useResourceListRowState,
} from '@renderer/components/conversation-list'
import { cn, DotsLoader, isDeleteKey } from '@renderer/components/kit'
import { useTopicStreamStatus } from '@renderer/hooks/topics'
import { useCache } from '@renderer/hooks/useCache'

/** The same functions for all rows and for good. */
export interface ConversationRowActions<Item> {
  getActions: (item: Item, startRename: () => void) => readonly ResolvedAction[]
  remove: (item: Item) => void
}

interface ConversationRowProps<Item> {
  /** A topic, or the session of an agent. */
  item: Item
  name: string
  /** Under which its answers come. */
  topicId: string
  leading?: ReactNode
  actions: ConversationRowActions<Item>
}

export function ConversationRow<Item extends { id: string }>({
  item,
  name,
  topicId,
  leading,
  actions,
}: ConversationRowProps<Item>) {
  const { t } = useTranslation()
  const { id } = item
  const { selected, renaming } = useResourceListRowState(id)
  const { startRename } = useResourceListActions()
  const [beingNamed] = useCache('topic.renaming')
  const state = useAnswerState(topicId, selected)
  const rename = () => startRename(id)
  /** Many open everything with a double click, and write their next question at once. */
  const wasOpen = useRef(false)
  const getActions = () => actions.getActions(item, rename)
  useEffect(() => {
    if (!selected) return
    // A press opens a conversation and leaves the keyboard in its composer, where F2 means nothing else.
    const renameOpen = (event: KeyboardEvent) => {
      const hasOwnKeys = (event.target as Element).closest('[data-topic], [role=dialog]')
      if (event.key === 'F2' && !event.defaultPrevented && !hasOwnKeys) startRename(id)
    }
    window.addEventListener('keydown', renameOpen)
    return () => window.removeEventListener('keydown', renameOpen)
  }, [selected, startRename, id])
  return (
    <ResourceListActionContextMenu itemId={id} getActions={getActions}>
      <ResourceList.Item
        item={item}
        data-topic={id}
        aria-label={name}
        // The sign of it gives way to the buttons when the keyboard comes.
        aria-description={state?.label}
        aria-current={selected ? 'page' : undefined}
        onMouseDown={({ detail }) => {
          if (detail === 1) wasOpen.current = selected
        }}
        onDoubleClick={() => {
          if (wasOpen.current) rename()
        }}
        onKeyDown={(event) => {
          if (event.target !== event.currentTarget) return
          if (event.key === 'F2') rename()
          else if (isDeleteKey(event)) actions.remove(item)
        }}
      >
        {renaming ? (
          <ResourceList.RenameField item={item} aria-label={t('common.rename')} />
        ) : (
          <>
            {leading}
            <ResourceList.ItemTitle
              className={cn(
                getEntityRailTrailingActionPaddingClassName(1),
                beingNamed.includes(id) && 'animate-pulse',
              )}
            >
              {name}
            </ResourceList.ItemTitle>
            {state && (
              <span
                role="img"
                aria-label={state.label}
                data-ui={
                  isAgentSessionTopic(topicId)
                    ? 'agents.session-stream-indicator.img'
                    : 'app.topic-stream-indicator.img'
                }
                className="shrink-0 group-focus-within/item:invisible group-hover/item:invisible"
              >
                {state.sign}
              </span>
            )}
            <ResourceList.ItemActions>
              <ResourceListMoreButton getActions={getActions} name={name} />
            </ResourceList.ItemActions>
          </>
        )}
      </ResourceList.Item>
    </ResourceListActionContextMenu>
  )
}

/** Whether an answer is coming, has failed, or has come and wasn't read. */
function useAnswerState(topicId: string, isActive: boolean): { label: string; sign: ReactNode } | undefined {
  const { t } = useTranslation()
  const { status, isPending, isFulfilled, awaitingApprovalAnchors } = useTopicStreamStatus(topicId)
  if (awaitingApprovalAnchors.length) {
    return {
      label: t('tab.waits_for_you'),
      sign: <span className="block size-1.5 rounded-full bg-warning" />,
    }
  }
  if (isPending) return { label: t('message.tools.status.running'), sign: <DotsLoader size={3} /> }
  if (status === 'error') {
    return {
      label: t('message.tools.status.error'),
      sign: <CircleAlertIcon size={14} className="text-destructive" />,
    }
  }
  if (!isFulfilled || isActive) return undefined
  return {
    label: t('message.tools.status.done'),
    sign: <span className="block size-1.5 rounded-full bg-success" />,
  }
}
