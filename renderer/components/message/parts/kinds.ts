import {
  getToolNameFromPart,
  isHiddenPart,
  isToolUIPart,
  type MessagePart,
  readZentriMeta,
  type ToolPart,
} from '@shared/data/message'
import { clamp } from '@shared/utils/clamp'
import { isRecord } from '@shared/utils/isRecord'

import {
  isAgentStepToolName,
  isAskUserQuestionToolName,
  isChannelAuthQrCall,
  isGenerateImageToolName,
  isReportArtifactsToolName,
  NAVIGATE_TOOL_NAME,
} from '../tools/toolNames'

/** What a part is to the message around it. */

const hasText = (text: unknown): boolean => typeof text === 'string' && /\S/.test(text)

/** An answer by itself, as against the work that led to it. */
export function isSubstantiveAnswerPart(part: MessagePart): boolean {
  switch (part.type) {
    case 'text':
      return hasText(part.text) || hasVisibleComposerToken(part)
    case 'data-code':
    case 'data-compact':
    case 'data-translation':
      return hasText(part.data?.content)
    case 'data-compaction-anchor':
      return part.data?.phase !== 'in-loop'
    case 'data-conversation-reset':
      return true
    default:
      return false
  }
}

/** A text that somebody wrote may hold a token and nothing else. */
function hasVisibleComposerToken(part: MessagePart): boolean {
  if (part.type !== 'text') return false
  const tokens = readZentriMeta(part)?.composer?.tokens ?? []
  return tokens.some(({ label, promptText, textOffset }) => {
    if (!label) return false
    const offset = clamp(textOffset, 0, part.text.length)
    return !promptText || part.text.startsWith(promptText, offset)
  })
}

const ASSOCIATED_TYPES: ReadonlySet<string> = new Set<MessagePart['type']>([
  'file',
  'source-url',
  'source-document',
  'data-cut',
  'data-error',
  'data-video',
  // Answers by themselves, but for a translation without a word yet and a compaction in the middle of a turn.
  'data-translation',
  'data-compaction-anchor',
  'data-missing-tools',
])

/** Belongs to the answer beside it. */
export const isAssociatedResultPart = (part: MessagePart): boolean => ASSOCIATED_TYPES.has(part.type)

/** What the answer had to do without. Nobody would look for it among the work that led to the answer. */
export const isWarningPart = (part: MessagePart): boolean =>
  part.type === 'data-missing-tools' ||
  (part.type === 'data-compaction-anchor' && part.data?.status === 'failed')

/** Shows nothing. */
export function isEmptyPart(part: MessagePart): boolean {
  switch (part.type) {
    case 'text':
    case 'data-code':
    case 'data-compact':
      return !isSubstantiveAnswerPart(part)
    case 'reasoning':
      return !isReasoningMessage(part)
    case 'file':
      return !part.url
    default:
      // The to-dos of an agent have a place of their own.
      return isTodoListPart(part)
  }
}

/** Some models think without saying what. */
export const isReasoningMessage = (part: MessagePart): boolean =>
  part.type === 'reasoning' && hasText(part.text)

/** Where models have nothing to say between two steps, some write three dots. */
export const isEllipsisPart = (part: MessagePart): boolean =>
  part.type === 'text' && /^\s*(?:\.{3,}|…+)\s*$/.test(part.text)

export const isMeaningfulPart = (part: MessagePart): boolean =>
  !isHiddenPart(part) && !isEmptyPart(part) && !isEllipsisPart(part)

// ---- tool calls -----------------------------------------------------------------------------------------

const toolNamed =
  (hasName: (name: string) => boolean) =>
  (part: MessagePart): part is ToolPart =>
    isToolUIPart(part) && hasName(getToolNameFromPart(part))

export const isAskUserQuestionPart = toolNamed(isAskUserQuestionToolName)
export const isReportArtifactsPart = toolNamed(isReportArtifactsToolName)
const isTodoListPart = toolNamed((name) => name === 'TodoWrite')

/** Its result is a code that the user has to scan. */
export const isChannelAuthQrPart = (part: MessagePart): boolean =>
  isToolUIPart(part) && isChannelAuthQrCall(getToolNameFromPart(part), part.input)

/** The picture is what the user has asked for, so it is shown as soon as it is there. Why there is none, the answer tells. */
export const isGeneratedImagePart = (part: MessagePart): boolean =>
  isToolUIPart(part) &&
  isGenerateImageToolName(getToolNameFromPart(part)) &&
  !isAwaitingApproval(part) &&
  part.state !== 'output-error' &&
  !(isRecord(part.output) && 'error' in part.output)

/** Offers the page that the user has asked for. */
export const isNavigationPart = toolNamed((name) => name === NAVIGATE_TOOL_NAME)

/** The turn goes on once the user has answered. */
export const isAwaitingApproval = (part: MessagePart): boolean =>
  isToolUIPart(part) && part.state === 'approval-requested'

export const isProcessToolCall = (part: MessagePart): boolean =>
  isToolUIPart(part) &&
  !isAskUserQuestionPart(part) &&
  !isReportArtifactsPart(part) &&
  !isChannelAuthQrPart(part) &&
  !isGeneratedImagePart(part) &&
  !isNavigationPart(part)

/** Belongs to the work on an answer, and may be folded away with it. */
export const isVisibleProcessPart = (part: MessagePart): boolean =>
  isReasoningMessage(part) || (isProcessToolCall(part) && !isAwaitingApproval(part))

/** False for what is shown elsewhere: files at the end of the answer, and what an agent may do where it is asked. */
export function isShownCall(part: ToolPart): boolean {
  const name = getToolNameFromPart(part)
  if (isReportArtifactsToolName(name) || isTodoListPart(part)) return false
  return !isAwaitingApproval(part) || !isAgentStepToolName(name) || isAskUserQuestionToolName(name)
}
