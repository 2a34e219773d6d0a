import { type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'
import { createFilePathHandle } from '@shared/data/file'
import { isNavigableRoute } from '@shared/navigation/navigableRoutes'
import { useMemo } from 'react'

import type { MessageListActions } from '@renderer/components/message-list'
import { createContentActions } from '@renderer/conversation/actions/contentActions'
import { sessionMessages } from '@renderer/conversation/actions/editMessage'
import { confirmDeletion, tellingWhetherGone } from '@renderer/conversation/actions/useMessageDeletion'
import { useToolApprovalBridge } from '@renderer/conversation/actions/useToolApprovalBridge'
import { findMessages } from '@renderer/conversation/findMessages'
import { openInEditor } from '@renderer/hooks/externalEditors'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { safeOpen } from '@renderer/services/safeOpen'
import { openRoute } from '@renderer/services/openRoute'
import { useOpenFilePreview } from '@renderer/shell/navigation/useOpenFilePreview'

import { resolveWorkspacePath } from '../rightPane/workspacePath'
import type { SessionHistory } from './useSessionHistory'

/** What the messages of a session can do. Without its agent it can only be read. */
export function useSessionMessageActions(
  { id: sessionId, agentId, workspace }: AgentSession,
  { refresh }: SessionHistory,
): MessageListActions {
  const respondToolApproval = useToolApprovalBridge(buildAgentSessionTopicId(sessionId))
  const previewFile = useOpenFilePreview()
  const isAlive = agentId !== null
  const folder = workspace.path
  return useMemo(() => {
    const deleteMessages = tellingWhetherGone(async (messageIds, { asksFirst }) => {
      if (asksFirst && !(await confirmDeletion(messageIds.length))) return false
      for (const messageId of messageIds) {
        await dataApiService.delete('/agent-sessions/:sessionId/messages/:messageId', {
          params: { sessionId, messageId },
        })
      }
      await refresh()
      return true
    })
    return {
      ...createContentActions(sessionMessages(sessionId)),
      ...(isAlive && { deleteMessages, respondToolApproval }),
      previewFile: ({ path, name }) => previewFile(path, name),
      findMessages: (query) => findMessages({ sessionId }, query),
      openFile: ({ path }) => safeOpen(createFilePathHandle(path)),
      openPath: (path) => safeOpen(createFilePathHandle(resolveWorkspacePath(folder, path))),
      openInExternalApp: (app, path) => openInEditor(app, resolveWorkspacePath(folder, path)),
      navigateErrorTarget: openRoute,
      navigateToRoute: ({ path, query }) => isNavigableRoute(path) && openRoute(path, query),
    } satisfies MessageListActions
  }, [sessionId, isAlive, folder, refresh, respondToolApproval, previewFile])
}
