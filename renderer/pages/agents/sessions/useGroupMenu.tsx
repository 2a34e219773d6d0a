import type { Agent } from '@shared/data/agent'
import { FolderOpenIcon, PencilIcon, PinIcon, PinOffIcon, ShapesIcon, Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import {
  buildResolvedIconTypeActions,
  createAction,
  RenamePopup,
  type ResolvedAction,
} from '@renderer/components/action-menus'
import { openResourceEditDialog } from '@renderer/components/assistants/dialogs'
import { popup, toast } from '@renderer/components/kit'
import { useAgentMutations } from '@renderer/hooks/agents'
import { useMutation } from '@renderer/hooks/dataApi'
import { usePins } from '@renderer/hooks/pins'
import { usePreference } from '@renderer/hooks/usePreference'
import { tellFailure } from '@renderer/services/tellFailure'
import { useForgetConversations } from '@renderer/shell/navigation/useForgetConversations'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

const ICON_TYPE = 'iconType'

/** What can be done with a whole group of sessions: with its agent or its folder. */
export function useGroupMenu(onRemoved: (sessionIds: readonly string[]) => void) {
  const { t } = useTranslation()
  const { deleteAgent } = useAgentMutations()
  const { sessions, deleteSessions, reload } = useAgentSessions()
  const { trigger: deleteWorkspace } = useMutation('DELETE', '/agent-workspaces/:id', {
    refresh: ['/agent-workspaces', '/agent-sessions', '/pins'],
  })
  const { trigger: updateWorkspace } = useMutation('PATCH', '/agent-workspaces/:id', {
    refresh: ['/agent-workspaces', '/agent-sessions', '/agent-sessions/*'],
  })
  const forget = useForgetConversations('agents')
  const { pinnedIds, togglePinSoon } = usePins('agent')
  const [iconType, setIconType] = usePreference('ui.agent_icon_type')
  const tell = (error: unknown) => tellFailure(error, 'chat.message.actions.failed')

  const renameFolder = async (id: string, current: string) => {
    const name = await RenamePopup.show({ title: t('agent.session.workdir.rename.title'), name: current })
    if (!name || name === current) return
    try {
      await updateWorkspace({ params: { id }, body: { name } })
      await reload()
    } catch (error) {
      tellFailure(error, 'agent.session.workdir.rename.failed')
    }
  }
  const removing = async (
    question: { title: string; content: string },
    failureKey: string,
    work: () => Promise<readonly string[]>,
  ) => {
    const isSure = await popup.confirmDeletion({
      ...question,
    })
    if (!isSure) return
    try {
      const ids = await work()
      forget(ids)
      onRemoved(ids)
      await reload()
      void toast.success(t('common.delete_success'))
    } catch (error) {
      tellFailure(error, failureKey, 'Failed to delete a group of sessions')
    }
  }
  const idsWhere = (isMeant: (session: (typeof sessions)[number]) => boolean) =>
    sessions.filter(isMeant).map(({ id }) => id)

  return {
    iconType,
    ofAgent({ id: agentId, name, configuration }: Agent): ResolvedAction[] {
      // The application's own assistant stays; its sessions can go.
      const isBuiltin = configuration?.builtin_role === 'assistant'
      const isPinned = pinnedIds.includes(agentId)
      const Pin = isPinned ? PinOffIcon : PinIcon
      return [
        createAction({
          id: 'agent.edit',
          label: t('agent.edit.title'),
          icon: <PencilIcon aria-hidden />,
          run: () => openResourceEditDialog({ kind: 'agent', id: agentId }),
        }),
        createAction({
          id: 'agent.pin',
          label: t(isPinned ? 'agent.unpin.title' : 'agent.pin.title'),
          icon: <Pin aria-hidden />,
          run: () => togglePinSoon(agentId).catch(tell),
        }),
        createAction({
          id: ICON_TYPE,
          label: t('agent.icon.type'),
          icon: <ShapesIcon aria-hidden />,
          children: buildResolvedIconTypeActions(ICON_TYPE, iconType, t, (type) =>
            setIconType(type).catch(tell),
          ),
        }),
        createAction({
          id: 'agent.delete',
          label: t(isBuiltin ? 'agent.session.agent.delete.trigger' : 'agent.delete.title'),
          icon: <Trash2Icon aria-hidden />,
          danger: true,
          group: 'danger',
          run: () =>
            removing(
              isBuiltin
                ? {
                    title: t('agent.session.agent.delete.title'),
                    content: t('agent.session.agent.delete.content'),
                  }
                : { title: t('common.delete_question', { name }), content: t('agent.delete.content') },
              'agent.delete.error.failed',
              async () => {
                const ids = idsWhere((session) => session.agentId === agentId)
                if (isBuiltin) await deleteSessions(ids)
                else await deleteAgent(agentId, { deleteSessions: true })
                return ids
              },
            ),
        }),
      ]
    },
    ofFolder(workspaceId: string, path: string, name: string): ResolvedAction[] {
      return [
        createAction({
          id: 'folder.open',
          label: t('files.show_in_folder'),
          icon: <FolderOpenIcon aria-hidden />,
          run: () =>
            window.api.file
              .openPath(path)
              .catch((error: unknown) => tellFailure(error, 'files.preview.error')),
        }),
        createAction({
          id: 'folder.rename',
          label: t('common.rename'),
          icon: <PencilIcon aria-hidden />,
          run: () => renameFolder(workspaceId, name),
        }),
        createAction({
          id: 'folder.delete',
          label: t('agent.session.workdir.delete.title'),
          icon: <Trash2Icon aria-hidden />,
          danger: true,
          group: 'danger',
          run: () =>
            removing(
              {
                title: t('agent.session.workdir.delete.question', { name }),
                content: t('agent.session.workdir.delete.content'),
              },
              'agent.session.workdir.delete.error.failed',
              async () => {
                const { deletedIds } = await deleteWorkspace({ params: { id: workspaceId } })
                return deletedIds
              },
            ),
        }),
      ]
    },
  }
}
