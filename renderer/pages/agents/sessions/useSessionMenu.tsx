import type { AgentSession } from '@shared/data/agent'
import { useTranslation } from 'react-i18next'

import type { ResolvedAction } from '@renderer/components/action-menus'
import { popup } from '@renderer/components/kit'
import { captureAgentSession } from '@renderer/conversation/capture/captureConversation'
import { getAgentSessionMessagesForExport } from '@renderer/conversation/export'
import { useSessionMutations } from '@renderer/hooks/agents'
import { telling } from '@renderer/services/tellFailure'
import { useConversationActions } from '@renderer/shell/conversation-shell'
import { useForgetConversations } from '@renderer/shell/navigation/useForgetConversations'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

/** The one menu of a session, wherever it is listed. A failure is told to the user. */
export function useSessionMenu() {
  const { t } = useTranslation()
  const { updateSession } = useSessionMutations()
  const { pinIdBySessionId, togglePin, deleteSession } = useAgentSessions()
  const { actionsOf, sharingOf } = useConversationActions('agents')
  const forget = useForgetConversations('agents')
  const remove = async (session: AgentSession, onRemoved: () => unknown) => {
    const isSure = await popup.confirmDeletion({
      title: t('agent.session.delete.title', { name: session.name || t('agent.session.new') }),
      content: t('agent.session.delete.content'),
    })
    if (!isSure) return
    await deleteSession(session.id)
    forget([session.id])
    await onRemoved()
  }

  return {
    getActions(
      session: AgentSession,
      place: { startRename?: () => void; onRemoved: () => unknown },
    ): ResolvedAction[] {
      const name = session.name || t('agent.session.new')
      const common = actionsOf({
        id: session.id,
        name,
        isPinned: pinIdBySessionId.has(session.id),
        togglePin: () => togglePin(session.id),
        startRename: place.startRename,
        remove: () => remove(session, place.onRemoved),
      })
      return [
        ...common.rename,
        common.pin,
        ...common.open,
        ...sharingOf({
          name,
          capture: (action) => captureAgentSession(session, action),
          getMessages: () => getAgentSessionMessagesForExport(session),
        }),
        common.remove,
      ]
    },
    rename: (sessionId: string, name: string) =>
      telling(() => updateSession(sessionId, { name, isNameManuallyEdited: true }))(),
    remove: (session: AgentSession, onRemoved: () => unknown) => telling(() => remove(session, onRemoved))(),
  }
}
