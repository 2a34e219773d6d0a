import { splitKeywordsToTerms, type TopicMessageHit } from '@shared/data/search'
import type { Topic } from '@shared/data/topic'

import { refreshTopic } from '@renderer/conversation/actions/refreshTopic'
import { flattenBranchMessages } from '@renderer/conversation/tree/messageTree'
import { getTopicBranch } from '@renderer/conversation/tree/TopicBranch'
import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import { conversationRoutes } from '../navigation/conversationRoute'
import { urlForKnowledgeBase } from '../navigation/knowledgeRoute'
import { wishForMessage } from '../navigation/wishedMessage'
import { useTabActions } from '../tabs/TabsProvider'
import type { EntityResult, GlobalSearchPanelItem, MessageSearchResult } from './types'

const logger = loggerService.withContext('GlobalSearch')

/** What a click or Enter does with a row that leads somewhere. A failure is told, and the panel stays. */
export function useOpenItem(query: string, onClose: () => void) {
  const tabs = useTabActions()
  const invalidate = useInvalidateCache()

  const openConversation = (kind: 'assistants' | 'agents', key: string, title?: string) =>
    tabs?.openTab(conversationRoutes[kind].urlForKey(key), title ? { title } : {})

  const openResult = ({ type, title, target }: EntityResult): void => {
    const { topicId, sessionId, assistantId, agentId, knowledgeBaseId } = target
    if (type === 'topic' && topicId) openConversation('assistants', topicId, title)
    else if (type === 'session' && sessionId) openConversation('agents', sessionId, title)
    else if (type === 'assistant' && assistantId) editEntity('assistant', assistantId)
    else if (type === 'agent' && agentId) editEntity('agent', agentId)
    else if (type === 'knowledge-base' && knowledgeBaseId) tabs?.openTab(urlForKnowledgeBase(knowledgeBaseId))
    else return
    onClose()
  }

  const openMessage = async (result: MessageSearchResult): Promise<void> => {
    const { messageId } = result
    if (result.sourceType === 'session') {
      const { sessionId, sessionName } = result
      showIn(openConversation('agents', sessionId, sessionName), sessionId, messageId)
      return
    }
    const { topicId } = result
    const topic = await dataApiService.get('/topics/:topicId', { params: { topicId } })
    if (!(await isShown(result))) {
      await activateBranch(topic, messageId)
      await Promise.all([refreshTopic(topicId, invalidate), invalidate(['/topics'])])
    }
    showIn(openConversation('assistants', topicId, topic.name), topicId, messageId)
  }
  const showIn = (tabId: string | undefined, conversationId: string, messageId: string) => {
    if (tabId) {
      wishForMessage(tabId, { conversationId, messageId, words: splitKeywordsToTerms(query) })
      const revealed = { tabId, itemId: conversationId }
      void EventEmitter.emit(EVENT_NAMES.REVEAL_ACTIVE_RESOURCE_LIST, revealed)
    } else logger.warn('There is no tab to show a message in', { conversationId, messageId })
    onClose()
  }

  /** Of the rows that lead out of the panel. */
  return async (item: GlobalSearchPanelItem): Promise<void> => {
    try {
      if (item.kind === 'message') await openMessage(item.result)
      if (item.kind === 'result') openResult(item.result)
      if (item.kind === 'recent') {
        const { recent } = item
        if (recent.type === 'topic') openConversation('assistants', recent.topicId, recent.title)
        else if (recent.type === 'session') openConversation('agents', recent.sessionId, recent.title)
        else tabs?.openTab(recent.url, { title: recent.title, icon: recent.icon })
        onClose()
      }
    } catch (error) {
      tellFailure(error, 'globalSearch.open_failed', 'Failed to open an item', getOpenItemLogContext(item))
    }
  }
}

const editEntity = (kind: 'assistant' | 'agent', id: string) =>
  void EventEmitter.emit(EVENT_NAMES.OPEN_RESOURCE_EDIT_DIALOG, { kind, id })

/** Whether the branch that the reader is on has the message, if only beside the answer from which it goes on. */
async function isShown({ topicId, messageId, createdAt }: TopicMessageHit): Promise<boolean> {
  const branch = getTopicBranch(topicId)
  await branch.refresh()
  await branch.loadUntil(messageId, createdAt)
  return flattenBranchMessages(branch.view.items).some(({ message }) => message.id === messageId)
}

/** Has the topic go on from the newest end of the branch that holds the message, so that the branch is shown. */
async function activateBranch({ id: topicId, activeNodeId }: Topic, messageId: string): Promise<void> {
  const params = { topicId }
  const path = await dataApiService.get('/topics/:topicId/path', { params, query: { nodeId: messageId } })
  const nodeId = path.at(-1)?.id ?? messageId
  if (activeNodeId === nodeId) return
  await dataApiService.put('/topics/:topicId/active-node', { params, body: { nodeId } })
}

function getOpenItemLogContext(item: GlobalSearchPanelItem): Record<string, string> {
  const itemKind = item.kind
  if (item.kind === 'footer') return { itemKind, footerKind: item.footer.kind }
  if (item.kind === 'recent') return { itemKind, recentKind: item.recent.type }
  if (item.kind === 'result') return { itemKind, resultType: item.result.type }
  if (item.kind !== 'message') return { itemKind }
  return { itemKind, sourceType: item.result.sourceType, messageId: item.result.messageId }
}
