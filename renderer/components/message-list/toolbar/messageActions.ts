import type { MessagePart } from '@shared/data/message'
import type { TFunction } from 'i18next'
import {
  BotIcon,
  BookOpenIcon,
  CopyIcon,
  FileCodeIcon,
  FileDownIcon,
  FileTextIcon,
  GitBranchIcon,
  ImageDownIcon,
  ListChecksIcon,
  type LucideIcon,
  NotebookTextIcon,
  PencilIcon,
  RefreshCwIcon,
  SendIcon,
  Trash2Icon,
} from 'lucide-react'

import { cacheService } from '@renderer/services/cache/CacheService'
import { canEditAssistantMessageParts } from '@renderer/components/composer/editableAnswer'
import { classifyTurn } from '@renderer/services/turnState'

import { copyMessages } from '../copyMessages'
import type { MessageMenuConfig } from '../preferences'
import type { MessageListActions, MessageListItem } from '../types'

/** What an action may look at and use. */
export interface MessageActionContext {
  actions: MessageListActions
  message: MessageListItem
  parts: MessagePart[]
  /** What was said, as it is copied. */
  text: string
  menuConfig: MessageMenuConfig
  /** There is a question to it that can be asked again. */
  isAnswerable: boolean
  t: TFunction
}

export interface MessageAction {
  id: string
  icon: LucideIcon
  label: (t: TFunction) => string
  /** Neighbours of the same group stand together in a menu. */
  group: 'write' | 'list' | 'export' | 'remove'
  /** Stands in a menu of its own, with its neighbours of the same group. */
  isFolded?: boolean
  /** Not shown at all where the list doesn't offer it, or where it makes no sense. */
  isOffered: (context: MessageActionContext) => boolean
  /** Why it can't be done now. */
  findObstacle?: (context: MessageActionContext) => string | undefined
  isDangerous?: boolean
  run: (context: MessageActionContext) => unknown
}

function findRunningTurn({ message, t }: MessageActionContext): string | undefined {
  const turn = cacheService.getShared(`topic.stream.statuses.${message.topicId}`)
  return classifyTurn(turn?.status).isTurnActive ? t('chat.message.actions.delete_unavailable') : undefined
}

const isAnswer = ({ message }: MessageActionContext) => message.role === 'assistant'

export const copyAction: MessageAction = {
  id: 'message.copy',
  icon: CopyIcon,
  label: (t) => t('common.copy'),
  group: 'write',
  isOffered: ({ actions, text }) => Boolean(actions.copyText && text),
  run: ({ actions, message, parts }) => copyMessages([{ role: message.role, parts }], actions),
}

export const editAction: MessageAction = {
  id: 'message.edit',
  icon: PencilIcon,
  label: (t) => t('common.edit'),
  group: 'write',
  isOffered: ({ actions }) => Boolean(actions.startEditing),
  run: ({ actions, message, parts }) => actions.startEditing?.(message, parts),
}

export const regenerateAction: MessageAction = {
  id: 'message.regenerate',
  icon: RefreshCwIcon,
  label: (t) => t('chat.message.actions.regenerate'),
  group: 'write',
  isOffered: ({ actions, isAnswerable }) => isAnswerable && Boolean(actions.regenerateMessage),
  run: ({ actions, message }) => actions.regenerateMessage?.(message.id),
}

/** Draws the list's own model picker; see MessageToolbar. */
export const otherModelAction: MessageAction = {
  id: 'message.regenerateWithModel',
  icon: BotIcon,
  label: (t) => t('chat.message.actions.regenerate_with_model'),
  group: 'write',
  isOffered: (context) =>
    isAnswer(context) && context.isAnswerable && Boolean(context.actions.renderRegenerateModelPicker),
  run() {},
}

const deleteAction: MessageAction = {
  id: 'message.delete',
  icon: Trash2Icon,
  label: (t) => t('common.delete'),
  group: 'remove',
  isDangerous: true,
  isOffered: ({ actions }) => Boolean(actions.deleteMessages),
  findObstacle: findRunningTurn,
  run: ({ actions, message, menuConfig }) =>
    actions.deleteMessages?.([message.id], { asksFirst: menuConfig.confirmDeleteMessage }),
}

type Destination = 'notes' | 'knowledge' | 'notion' | 'yuque' | 'obsidian' | 'joplin' | 'siyuan'

/** Other places that take a message; those outside of Vorelith are folded. */
const toDestination = (
  destination: Destination,
  labelKey: string,
  icon: LucideIcon,
  find: (actions: MessageListActions) => ((message: MessageListItem) => unknown) | undefined,
): MessageAction => ({
  id: `message.export.${destination}`,
  icon,
  label: (t) => t(labelKey),
  group: 'export',
  isFolded: destination !== 'notes' && destination !== 'knowledge',
  isOffered: ({ actions, menuConfig }) => Boolean(find(actions)) && menuConfig.exportMenuOptions[destination],
  run: ({ actions, message }) => find(actions)?.(message),
})

/** Those behind the "more" button. */
export const MENU_ACTIONS: readonly MessageAction[] = [
  {
    ...editAction,
    isOffered: (context) =>
      isAnswer(context) &&
      editAction.isOffered(context) &&
      canEditAssistantMessageParts(context.parts) &&
      !findRunningTurn(context),
  },
  {
    id: 'message.branch',
    icon: GitBranchIcon,
    label: (t) => t('chat.message.new.branch.label'),
    group: 'list',
    isOffered: (context) => isAnswer(context) && Boolean(context.actions.startBranchDraft),
    run: ({ actions, message }) => actions.startBranchDraft?.(message.id),
  },
  {
    id: 'message.select',
    icon: ListChecksIcon,
    label: (t) => t('chat.message.actions.select'),
    group: 'list',
    isOffered: ({ actions }) => Boolean(actions.selectMessages),
    run: ({ actions, message }) => actions.selectMessages?.([message.id]),
  },
  {
    id: 'message.exportImage',
    icon: ImageDownIcon,
    label: (t) => t('chat.message.actions.export_image'),
    group: 'export',
    isOffered: ({ actions, menuConfig }) =>
      Boolean(actions.exportMessageAsImage) && menuConfig.exportMenuOptions.image,
    run: ({ actions, message }) => actions.exportMessageAsImage?.(message),
  },
  {
    id: 'message.exportMarkdown',
    icon: FileCodeIcon,
    label: (t) => t('chat.topics.export.md.label'),
    group: 'export',
    isOffered: ({ actions, menuConfig }) =>
      Boolean(actions.exportMessageAsMarkdown) && menuConfig.exportMenuOptions.markdown,
    run: ({ actions, message }) => actions.exportMessageAsMarkdown?.(message),
  },
  {
    id: 'message.exportMarkdownWithReasoning',
    icon: FileDownIcon,
    label: (t) => t('chat.topics.export.md.reason'),
    group: 'export',
    isOffered: ({ actions, menuConfig, parts }) =>
      Boolean(actions.exportMessageAsMarkdown) &&
      menuConfig.exportMenuOptions.markdown_reason &&
      parts.some(({ type }) => type === 'reasoning'),
    run: ({ actions, message }) => actions.exportMessageAsMarkdown?.(message, true),
  },
  {
    id: 'message.exportWord',
    icon: FileTextIcon,
    label: (t) => t('chat.topics.export.word'),
    group: 'export',
    isOffered: ({ actions, menuConfig }) =>
      Boolean(actions.exportToWord) && menuConfig.exportMenuOptions.docx,
    run: ({ actions, message }) => actions.exportToWord?.(message),
  },
  toDestination('notes', 'notes.save', NotebookTextIcon, (actions) => actions.exportToNotes),
  toDestination('knowledge', 'chat.save.knowledge.title', BookOpenIcon, (actions) => actions.saveToKnowledge),
  ...(
    [
      ['notion', (actions) => actions.exportToNotion],
      ['yuque', (actions) => actions.exportToYuque],
      ['obsidian', (actions) => actions.exportToObsidian],
      ['joplin', (actions) => actions.exportToJoplin],
      ['siyuan', (actions) => actions.exportToSiyuan],
    ] as const satisfies [Destination, Parameters<typeof toDestination>[3]][]
  ).map(([service, find]) => toDestination(service, `chat.topics.export.${service}`, SendIcon, find)),
  deleteAction,
]
