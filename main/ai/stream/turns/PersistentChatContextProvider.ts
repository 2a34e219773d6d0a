import { serializeError } from '@shared/ai/serializedError'
import type { Assistant } from '@shared/data/assistant'
import {
  applyApprovalDecisions,
  getKnowledgeBaseIdsFromParts,
  KNOWLEDGE_SCOPE_PART_TYPE,
  type Message,
  type TurnOptions,
} from '@shared/data/message'
import type { Model, ThinkingOption } from '@shared/data/model'
import type { Topic } from '@shared/data/topic'

import { application } from '../../../core/application'
import type { TurnMessages } from '../../../data/message/messagePlaces'
import { messageService } from '../../../data/message/MessageService'
import { topicService } from '../../../data/topic/TopicService'
import { type HistoryProgress, resolveCompactedHistory, type TurnHistory } from '../../context/storedHistory'
import { endTurnRootSpansWithError, startAiChildTurnSpan } from '../../observability/turnSpans'
import { mergeErrorIntoMessage } from '../../requests/messages/endings'
import { findAssistant } from '../../requests/records'
import { MessageServiceBackend } from '../MessageServiceBackend'
import { topicNamingService } from '../naming/TopicNamingService'
import { PersistenceListener } from '../PersistenceListener'
import type { StreamListener } from '../StreamListener'
import type { ChatContextProvider, NewTurn, PreparedDispatch, StreamOpenRequest } from './ChatContextProvider'
import { withSteerReminder } from './steerReminder'
import { toReservedUIMessage } from './storedMessages'
import { buildAssistantMessageSnapshot, resolveModels } from './turnModels'

type RequestOf<Trigger> = Extract<StreamOpenRequest, { trigger: Trigger }>

/** Prepares the turns of ordinary topics: stores what is asked, and reserves a message for each answer. */
export const persistentChatContextProvider: ChatContextProvider = {
  name: 'persistent',
  canHandle: () => true,
  async prepareDispatch(subscriber, request, { hasLiveStream }) {
    const topic = topicService.getById(request.topicId)
    const turn = { topic, subscriber, assistant: findAssistant(topic.assistantId ?? undefined) }
    if (request.trigger === 'submit-message' && hasLiveStream) return prepareSteer(turn, request)
    if (hasLiveStream) throw new Error('The topic is still being answered')
    if (request.trigger === 'continue-conversation') return prepareContinueDispatch(turn, request)
    if (request.trigger === 'steer-continuation') return prepareSteerContinuation(turn, request)
    return prepareNewTurn(turn, request)
  },
}

interface Turn {
  topic: Topic
  assistant: Assistant | undefined
  subscriber: StreamListener
}

// ---- the kinds of turns -------------------------------------------------------------------------------

function prepareNewTurn(turn: Turn, request: NewTurn): PreparedDispatch {
  const { topic, assistant } = turn
  const { trigger, mentionedModelIds, reasoningEffort, fastMode } = request
  const models = resolveModels(mentionedModelIds, assistant)
  const isNew = trigger === 'submit-message'
  const userMessage = isNew ? takeNewQuestion(topic, request) : takeOldQuestion(request)
  const { question, answers } = reserveAnswers(turn, userMessage, models, { reasoningEffort, fastMode })
  if (isNew) topicNamingService.maybeRenameFromFirstUserMessage(topic.id, question.id)
  return {
    ...prepareAnswers(turn, {
      trigger,
      question,
      answers,
      models,
    }),
    reservedMessages: [question, ...answers].map(toReservedUIMessage),
    ...(isNew && { userMessageId: question.id }),
  }
}

/** The answer to another question is still coming: this one is stored, and answered after it. */
function prepareSteer({ topic, subscriber }: Turn, request: NewTurn): PreparedDispatch {
  const { reasoningEffort, fastMode = false, mentionedModelIds } = request
  const modelId = mentionedModelIds?.[0]
  const question = takeNewQuestion(topic, request)
  const userMessage = question.mode === 'new' && modelId ? { ...question, modelId } : question
  const { userMessage: stored } = messageService.createUserMessageWithPlaceholders({
    topicId: topic.id,
    userMessage,
    placeholders: [],
  })
  return {
    models: [],
    listeners: [subscriber],
    reservedMessages: [toReservedUIMessage(stored)],
    userMessageId: stored.id,
    pendingSteer: { userMessageId: stored.id, mentionedModelIds, reasoningEffort, fastMode },
  }
}

function prepareSteerContinuation(turn: Turn, request: RequestOf<'steer-continuation'>): PreparedDispatch {
  const { trigger, userMessageId: id, mentionedModelIds, reasoningEffort, fastMode } = request
  getAnchor(turn.topic, trigger, id, 'user')
  const models = resolveModels(mentionedModelIds, turn.assistant)
  const userMessage = { mode: 'existing', id } as const
  const { question, answers } = reserveAnswers(turn, userMessage, models, { reasoningEffort, fastMode })
  return {
    ...prepareAnswers(turn, { trigger, question, answers, models }),
    reservedMessages: answers.map(toReservedUIMessage),
  }
}

function prepareContinueDispatch(turn: Turn, request: RequestOf<'continue-conversation'>): PreparedDispatch {
  const { trigger, parentAnchorId, approvalDecisions } = request
  const anchor = getAnchor(turn.topic, trigger, parentAnchorId, 'assistant')
  const models = resolveModels(anchor.modelId ? [anchor.modelId] : [], turn.assistant)
  const question = messageService.getById(anchor.parentId!)
  const parts = applyApprovalDecisions(anchor.data.parts, approvalDecisions)
  const begun = messageService.update(anchor.id, { data: { parts }, status: 'pending' })
  const restore = () => void messageService.update(anchor.id, { status: anchor.status })
  return prepareAnswers(turn, { trigger, question, answers: [begun], models, begun, restore })
}

// ---- what is asked ------------------------------------------------------------------------------------

function takeNewQuestion(topic: Topic, request: NewTurn): TurnMessages['userMessage'] {
  const { parentAnchorId, userMessageParts: parts } = request
  if (!parts?.length) throw new Error('A new message needs a content')
  const parentId = parentAnchorId ?? topic.activeNodeId
  if (!parentId || !messageService.isAwaitingInputLeaf(parentId, topic.id)) {
    return { mode: 'new', parentId: parentAnchorId, data: { parts } }
  }
  // The user has begun a branch, whose first message is there and waits for its text.
  messageService.update(parentId, { data: { parts } })
  return { mode: 'existing', id: parentId }
}

function takeOldQuestion({ parentAnchorId: id }: NewTurn): TurnMessages['userMessage'] {
  if (id && messageService.getById(id).role === 'user') return { mode: 'existing', id }
  throw new Error("'regenerate-message' anchor must be a user message")
}

function getAnchor(topic: Topic, trigger: string, id: string, role: 'user' | 'assistant'): Message {
  const anchor = messageService.getById(id)
  const kind = role === 'user' ? 'a user' : 'an assistant'
  if (anchor.role !== role) {
    throw new Error(`'${trigger}' anchor must be ${kind} message (got '${anchor.role}')`)
  }
  if (anchor.topicId === topic.id) return anchor
  throw new Error(`'${trigger}' anchor does not belong to topic ${topic.id}`)
}

/** A follow-up is about the same documents as the question before it, unless it names others or begins a new context. */
function takeOverScope(question: Message): Message {
  const { id, parentId, data } = question
  const baseIds = getKnowledgeBaseIdsFromParts(data.parts) ? undefined : findScope(parentId)
  if (!baseIds) return question
  const scope = { type: KNOWLEDGE_SCOPE_PART_TYPE, data: { baseIds } } as const
  return messageService.update(id, { data: { parts: [...data.parts, scope] } })
}

function findScope(id: string | null): string[] | undefined {
  if (!id) return undefined
  const { role, parentId, data } = messageService.getById(id)
  return role === 'user' ? getKnowledgeBaseIdsFromParts(data.parts) : findScope(parentId)
}

// ---- who answers --------------------------------------------------------------------------------------

function reserveAnswers(
  { topic, assistant }: Turn,
  userMessage: TurnMessages['userMessage'],
  models: readonly Model[],
  { reasoningEffort, fastMode }: TurnOptions,
): { question: Message; answers: Message[] } {
  const turnOptions = { ...(reasoningEffort && { reasoningEffort }), ...(fastMode && { fastMode }) }
  const reserved = messageService.createUserMessageWithPlaceholders({
    topicId: topic.id,
    userMessage,
    placeholders: models.map((model) => ({
      role: 'assistant',
      status: 'pending',
      data: { parts: [], turnOptions },
      modelId: model.id,
      messageSnapshot: buildAssistantMessageSnapshot(model, assistant),
    })),
  })
  return { question: takeOverScope(reserved.userMessage), answers: reserved.placeholders }
}

interface TurnPlan {
  trigger: StreamOpenRequest['trigger']
  question: Message
  /** One for each model. */
  answers: Message[]
  models: Model[]
  /** The one of these answers that is gone on with. */
  begun?: Message
  /** Absent: the answers end with the error. */
  restore?(): void
}

function prepareAnswers({ topic, assistant, subscriber }: Turn, plan: TurnPlan): PreparedDispatch {
  const { trigger, question, answers, models, begun, restore } = plan
  const topicId = topic.id
  const spans = startTurnRootSpans(topicId, trigger, models)
  const knowledgeBaseIds = getKnowledgeBaseIdsFromParts(question.data.parts)
  let history: Promise<TurnHistory> | undefined
  const resolveHistory = (progress: HistoryProgress) =>
    (history ??= resolveTurnHistory(topic, assistant, plan, progress))
  return {
    models: models.map((model, index) => {
      const { id: messageId, data, stats } = answers[index]!
      const { reasoningEffort, fastMode } = data.turnOptions ?? {}
      return {
        modelId: model.id,
        request: {
          chatId: topicId,
          trigger: 'submit-message',
          assistantId: assistant?.id,
          uniqueModelId: model.id,
          messageId,
          knowledgeBaseIds,
          reasoningEffort: reasoningEffort as ThinkingOption | undefined,
          fastMode: fastMode === true,
        },
        resolveHistory,
        ...(begun && { begun: { id: begun.id, role: 'assistant' as const, parts: begun.data.parts } }),
        runtimeTimingSeed: stats?.runtimeTiming,
        rootSpan: spans[index]!.rootSpan,
      }
    }),
    listeners: [
      subscriber,
      ...answers.map((answer) => storeAnswer(answer, { topicId, assistant, question })),
    ],
    abandon(error) {
      endTurnRootSpansWithError(spans, error)
      if (restore) return restore()
      for (const answer of answers) failAnswer(answer, error)
    },
  }
}

/** All models of a turn get the same. */
async function resolveTurnHistory(
  { id: topicId }: Topic,
  assistant: Assistant | undefined,
  { trigger, question, begun, models }: TurnPlan,
  progress: HistoryProgress,
): Promise<TurnHistory> {
  const anchorMessageId = (begun ?? question).id
  const history = await resolveCompactedHistory({ topicId, anchorMessageId, models, assistant, ...progress })
  return trigger === 'steer-continuation'
    ? { ...history, messages: withSteerReminder(history.messages) }
    : history
}

function startTurnRootSpans(topicId: string, trigger: string, models: readonly Model[]) {
  const traceId = topicService.ensureTraceId(topicId)
  return models.map(({ id: modelId, name: modelName = modelId }) => {
    const attributes = {
      'zs.topic_id': topicId,
      'zs.trigger': trigger,
      'zs.model_id': modelId,
      'zs.role': 'assistant',
    }
    return startAiChildTurnSpan('ai.turn', { attributes }, { topicId, modelName }, traceId)
  })
}

function storeAnswer(
  { id: assistantMessageId, modelId, data }: Message,
  { topicId, assistant, question }: { topicId: string; assistant?: Assistant; question: Message },
): StreamListener {
  return new PersistenceListener({
    topicId,
    modelId: modelId ?? undefined,
    backend: new MessageServiceBackend({
      assistantMessageId,
      turnOptions: data.turnOptions,
      contextSettingsOverride: assistant?.settings.contextSettings,
      afterPersist: (finalMessage) =>
        void topicNamingService.maybeRenameFromConversationSummary({
          topicId,
          assistantId: assistant?.id,
          userMessageId: question.id,
          finalMessage,
          modelId: modelId ?? undefined,
        }),
    }),
    onPersistFailed: (error) =>
      application.get('AiStreamManager').broadcastTopicError(topicId, modelId ?? undefined, error),
  })
}

/** The reader sees why nothing came. */
function failAnswer({ id, data }: Message, error: unknown): void {
  const { parts } = mergeErrorIntoMessage(undefined, serializeError(error))
  messageService.finalizeAssistantMessage(id, { data: { ...data, parts }, status: 'error' })
}
