import { type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'
import {
  CopyIcon,
  FileDownIcon,
  PencilIcon,
  PinIcon,
  PinOffIcon,
  SquarePlusIcon,
  Trash2Icon,
} from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { dropDraft } from '@renderer/components/composer/drafts'
import { OpenInNewWindowIcon, popup, toast } from '@renderer/components/kit'
import { createAction, type ResolvedAction } from '@renderer/components/resource-actions'
import { copyAgentSessionAsMarkdown, exportAgentSessionAsMarkdown } from '@renderer/conversation/export'
import { useSessionMutations } from '@renderer/hooks/agents'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { useConversationNavigation } from '@renderer/shell/navigation/useConversationNavigation'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

/** An entry of a menu that knows what it does. */
export interface SessionAction extends ResolvedAction {
  run?: () => unknown
}

export const runSessionAction = (action: ResolvedAction): unknown => (action as SessionAction).run?.()

export const sessionAction = (
  action: Parameters<typeof createAction>[0] & Pick<SessionAction, 'run'>,
): SessionAction => ({ ...createAction(action), run: action.run })

/** The one menu of a session, wherever it is listed. A failure is told to the user. */
export function useSessionMenu() {
  const { t } = useTranslation()
  const { updateSession } = useSessionMutations()
  const { pinIdBySessionId, togglePin, deleteSession } = useAgentSessions()
  const { openConversationTab, openConversationWindow } = useConversationNavigation('agents')

  const telling = (work: () => Promise<unknown>) => () =>
    void work().catch((error: unknown) =>
      toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed'))),
    )
  const remove = async (session: AgentSession, onRemoved: () => unknown) => {
    const isSure = await popup.confirm({
      title: t('agent.session.delete.title', { name: session.name || t('agent.session.new') }),
      content: t('agent.session.delete.content'),
      okText: t('common.delete'),
      okButtonProps: { danger: true },
    })
    if (!isSure) return
    await deleteSession(session.id)
    dropDraft(buildAgentSessionTopicId(session.id))
    await onRemoved()
  }

  return {
    getActions(session: AgentSession, place: { startRename?: () => void; onRemoved: () => unknown }) {
      const name = session.name || t('agent.session.new')
      const isPinned = pinIdBySessionId.has(session.id)
      const Pin = isPinned ? PinOffIcon : PinIcon
      return [
        ...(place.startRename
          ? [
              sessionAction({
                id: 'session.rename',
                label: t('common.rename'),
                icon: <PencilIcon aria-hidden />,
                shortcut: 'F2',
                run: place.startRename,
              }),
            ]
          : []),
        sessionAction({
          id: 'session.pin',
          label: isPinned ? t('chat.topics.unpin') : t('chat.topics.pin'),
          icon: <Pin aria-hidden />,
          run: telling(() => togglePin(session.id)),
        }),
        sessionAction({
          id: 'session.open-tab',
          label: t('common.open_in_new_tab'),
          icon: <SquarePlusIcon aria-hidden />,
          group: 'open',
          run: () => openConversationTab(session.id, name),
        }),
        sessionAction({
          id: 'session.open-window',
          label: t('common.open_in_new_window'),
          icon: <OpenInNewWindowIcon aria-hidden />,
          group: 'open',
          run: () => openConversationWindow(session.id, name),
        }),
        sessionAction({
          id: 'session.copy',
          label: t('chat.topics.copy.markdown'),
          icon: <CopyIcon aria-hidden />,
          group: 'share',
          run: () => copyAgentSessionAsMarkdown(session),
        }),
        sessionAction({
          id: 'session.export',
          label: t('chat.topics.export.md.label'),
          icon: <FileDownIcon aria-hidden />,
          group: 'share',
          run: () => exportAgentSessionAsMarkdown(session),
        }),
        sessionAction({
          id: 'session.delete',
          label: t('common.delete'),
          icon: <Trash2Icon aria-hidden />,
          danger: true,
          group: 'danger',
          shortcut: 'Del',
          run: telling(() => remove(session, place.onRemoved)),
        }),
      ]
    },
    rename: (sessionId: string, name: string) =>
      telling(() => updateSession(sessionId, { name, isNameManuallyEdited: true }))(),
    remove: (session: AgentSession, onRemoved: () => unknown) => telling(() => remove(session, onRemoved))(),
  }
}
