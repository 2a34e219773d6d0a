import type { FileMetadata } from '@shared/data/file'
import type { MessagePart } from '@shared/data/message'
import type { Preferences } from '@shared/data/preference'
import type { ReactNode } from 'react'

import type { ToolDescriptor } from '@renderer/components/message/tools/toolResponse'
import type { RendererTopic } from '@renderer/hooks/topics'
import type { MessageListItem } from '@renderer/services/messages/messageListItem'

import type { MessageMenuConfig, MessageRenderConfig } from './preferences'

export type { MessageListItem }

/**
 * What a page that shows messages hands to its message list. Every action is optional: a view leaves out the control
 * whose action is missing, so that the same views serve every page.
 */
export interface MessageListValue {
  state: MessageListState
  actions: MessageListActions
  meta: MessageListMeta
}

export type PartsByMessageId = Readonly<Record<string, MessagePart[]>>

export interface MessageListState {
  topic: RendererTopic | undefined
  /** In the order in which they are shown. */
  messages: readonly MessageListItem[]
  /** What is shown now: the stored parts, with what is still coming laid over them. Ask by id; it can't be listed. */
  partsByMessageId: PartsByMessageId
  hasOlder: boolean
  messageNavigation: Preferences['chat.message.navigation_mode']
  renderConfig: MessageRenderConfig
  selection: { enabled: boolean; isMultiSelectMode: boolean; selectedMessageIds: readonly string[] }
  getMessageActivityState: (message: Pick<MessageListItem, 'id' | 'status'>) => MessageActivityState
  streamingLayers?: StreamingLayers
  /** Translations that are still coming, by message. */
  translationOverlay?: Readonly<Record<string, TranslationOverlayEntry>>
  menuConfig?: MessageMenuConfig
  messageUiStateCache: {
    getMessageUiState: (messageId: string) => MessageUiState
    updateMessageUiState: (messageId: string, updates: MessageUiStateUpdate) => void
  }
  getMessageSiblings?: (message: MessageListItem) => MessageSiblings | undefined
  isToolAutoApproved?: (tool: ToolDescriptor) => boolean
  externalCodeEditors?: readonly { id: string; name: string; protocol: string }[]
  /** Default "chat". */
  aiUsageMessageKind?: 'chat' | 'agent-session'
}

interface MessageActivityState {
  isProcessing: boolean
  isStreamTarget: boolean
  isApprovalAnchor: boolean
}

/** Keeps settled messages from being drawn again while others are still coming. */
export interface StreamingLayers {
  historyPartsByMessageId: PartsByMessageId
  liveMessageIds: readonly string[]
}

export interface TranslationOverlayEntry {
  content: string
  targetLanguage: string
  sourceLanguage?: string
}

interface MessageSiblings {
  group: readonly { id: string }[]
  activeIndex: number
}

/** What a view remembers of a message while the window lives; see uiState.ts. */
export interface MessageUiState {
  /** Which cards and groups are open, by their disclosure id. */
  disclosures?: Readonly<Record<string, boolean>>
  /** The answer that its group shows. */
  foldSelected?: boolean
  [other: string]: unknown
}
export type MessageUiStateUpdate = MessageUiState | ((state: MessageUiState) => MessageUiState)

type Outcome = void | Promise<unknown>

export type DeleteMessages = (
  messageIds: readonly string[],
  options: { asksFirst: boolean },
) => Promise<boolean>

export interface MessageListActions {
  // ---- the list
  loadOlder?: () => Outcome
  /** Answers the function that ends the binding. */
  bindRuntime?: (runtime: MessageListRuntime) => () => void
  locateMessage?: (messageId: string, isHighlighted?: boolean) => Outcome
  /** Where the whole conversation has these words, the newest first. */
  findMessages?: (query: string) => Promise<readonly FoundMessage[]>
  /** Reads older messages down to this one; false when it stands on another branch. */
  loadUntil?: (message: FoundMessage) => Promise<boolean>
  updateRenderConfig?: (updates: Partial<MessageRenderConfig>) => void
  openCitationsPanel?: (panel: { citations: readonly unknown[] }) => void

  // ---- a message
  /** Answers whether they are gone. Where much more would go than was chosen, the reader is asked in any case. */
  deleteMessages?: DeleteMessages
  /** Asks whoever gave an answer that was cut off for the rest of it. */
  continueAnswer?: (message: MessageListItem) => Outcome
  regenerateMessage?: (messageId: string, options?: { modelId?: string }) => Outcome
  /** Takes a question, or an answer that can be edited, back to where it was written. */
  startEditing?: (message: MessageListItem, parts: readonly MessagePart[]) => void
  /** Replaces the parts in place. */
  editMessage?: (messageId: string, parts: MessagePart[]) => Outcome
  startBranchDraft?: (messageId: string) => Outcome
  setActiveBranch?: (messageId: string) => Outcome
  /** Answers whether it is stored. */
  saveCodeBlock?: (block: { msgBlockId: string; codeBlockId: string; newContent: string }) => Promise<boolean>
  translateMessage?: (messageId: string, language: { langCode: string }, sourceText: string) => Outcome
  removeMessageTranslation?: (messageId: string) => Outcome
  abortMessageTranslation?: (messageId: string) => void
  /** Begins to choose several messages, or changes which are chosen. */
  selectMessages?: (messageIds: readonly string[], isSelected?: boolean) => void
  endSelection?: () => void
  renderRegenerateModelPicker?: (picker: {
    message: MessageListItem
    messageParts: MessagePart[]
    trigger: ReactNode
    onOpenChange?: (isOpen: boolean) => void
  }) => ReactNode
  /** As one text file, in this order. */
  saveMessages?: (messages: readonly (MessageListItem & { parts: MessagePart[] })[]) => Outcome
  exportMessageAsMarkdown?: (message: MessageListItem, includeReasoning?: boolean) => Outcome
  exportToNotes?: (message: MessageListItem) => Promise<unknown>
  /** Of the element that shows the message. */
  exportMessageAsImage?: (message: MessageListItem) => Outcome
  exportToWord?: (message: MessageListItem) => Outcome
  exportToNotion?: (message: MessageListItem) => Outcome
  exportToYuque?: (message: MessageListItem) => Outcome
  exportToObsidian?: (message: MessageListItem) => Outcome
  exportToJoplin?: (message: MessageListItem) => Outcome
  exportToSiyuan?: (message: MessageListItem) => Promise<unknown>
  saveToKnowledge?: (message: MessageListItem) => Outcome

  // ---- tools
  respondToolApproval?: (answer: ToolApprovalAnswer) => Outcome
  openAgentToolFlow?: (flow: { toolCallId: string; toolName?: string; title: string }) => void
  openArtifactFile?: (path: string) => void

  // ---- what lies in a message
  previewFile?: (file: FileMetadata) => Outcome
  openFile?: (file: FileMetadata) => Outcome
  openPath?: (path: string) => Outcome
  openExternalUrl?: (url: string) => Outcome
  openInExternalApp?: (app: { id: string; name: string; protocol: string }, path: string) => Outcome
  /** Only to paths that a model may name. */
  navigateToRoute?: (route: { path: string; query?: Record<string, string> }) => void
  copyText?: (text: string, options?: { successMessage?: string }) => Outcome
  copyRichContent?: (
    content: { plainText: string; html?: string; customFormats?: Record<string, string> },
    options?: { successMessage?: string },
  ) => Outcome
  copyImage?: (source: string | Blob) => Outcome
  saveImage?: (fileName: string, dataUrl: string) => Promise<unknown>
  exportTableAsExcel?: (table: HTMLTableElement) => Outcome
  notifySuccess?: (text: string) => void
  notifyWarning?: (text: string) => void
  notifyError?: (text: string) => void

  // ---- errors
  openErrorDetail?: (detail: {
    error: unknown
    partId?: string
    cachedDiagnosis?: unknown
    diagnosisContext?: unknown
  }) => void
  navigateErrorTarget?: (route: string) => void
}

export interface FoundMessage {
  messageId: string
  createdAt: string
}

/** The scrolling list behind the messages. */
export interface MessageListRuntime {
  scrollToBottom: () => void
  /** Answers whether the message is in sight now, where it has one of the words; it may not be loaded, or not be drawn yet. */
  locateMessage: (messageId: string, isHighlighted?: boolean, words?: readonly string[]) => boolean
}

export interface ToolApprovalAnswer {
  /** The call that waits, and the message that holds it. */
  match: { approvalId: string; messageId: string }
  approved: boolean
  reason?: string
  /** Takes the place of the call's input. */
  updatedInput?: unknown
}

export interface MessageListMeta {
  /** The layer for choosing several messages is shown. */
  selectionLayer: boolean
  /** Messages are only read here, without what can be done with them. */
  hidesFooters?: boolean
}
