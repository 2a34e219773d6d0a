import { toast, uuid } from '@renderer/components/kit'
import i18n from '@renderer/i18n'

import { attachFiles, attachText } from '../attachments/attachFiles'
import { toFileToken } from '../attachments/attachment'
import { type ComposerNode, createComposerTokenNode, createTextContent } from '../document/composerDocument'
import type { ComposerToken } from '../document/composerToken'
import {
  createComposerTokenMarkerInlineContent,
  createKnowledgeBaseMarkerRule,
  createSkillMarkerRule,
} from '../document/markers'
import { promptVariableRule } from '../document/promptVariables'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { COMPOSER_INPUT_MAX_LENGTH } from '../tokenPolicy'
import { parseComposerLink } from '../tokens/chips'
import {
  type ComposerClipboardFragment,
  type ComposerClipboardSegment,
  createComposerAttachmentFromComposerClipboardToken,
} from './fragment'
import {
  createComposerRichClipboardContentFromDraft,
  readComposerClipboardFragmentFromDataTransfer,
  readComposerClipboardFragmentFromSessionCache,
  writeComposerClipboardData,
} from './richContent'

/** Longer texts become files. */
const LONGEST_TEXT = 1500

type ResolveName = (name: string) => ComposerToken | undefined

export interface PasteOptions {
  supportedExts: readonly string[]
  /** The page knows which names there are. */
  resolveSkill?: ResolveName
  resolveKnowledgeBase?: ResolveName
}

/** Takes whatever is on the clipboard; true when there was something for a composer. */
export function pasteIntoComposer(
  editor: ComposerEditor,
  data: DataTransfer,
  options: PasteOptions,
): boolean {
  const text = data.getData('text/plain') || data.getData('text')
  if (text) {
    pasteText(editor, text, readComposerClipboardFragmentFromDataTransfer(data), options)
    return true
  }
  const files = [...data.files]
  if (files.length === 0) return false
  attachFiles(editor, files, options.supportedExts)
  return true
}

function pasteText(
  editor: ComposerEditor,
  text: string,
  given: ComposerClipboardFragment | undefined,
  options: PasteOptions,
): void {
  if (text.length > LONGEST_TEXT) {
    editor.replaceSelection([])
    return attachText(editor, text)
  }
  const fragment = given ?? readComposerClipboardFragmentFromSessionCache(text)
  const room = editor.getRoom()
  if (text.length > room) {
    void toast.warning(i18n.t('chat.input.paste_cut', { count: COMPOSER_INPUT_MAX_LENGTH }))
    return editor.replaceSelection(createTextContent(text.slice(0, room)))
  }
  editor.replaceSelection(
    fragment?.segments.flatMap((segment) => restoreSegment(segment, options)) ??
      createPastedContent(text, options),
  )
}

function restoreSegment(segment: ComposerClipboardSegment, options: PasteOptions): ComposerNode[] {
  const token = segment.type === 'token' && restoreToken(segment.token, options)
  if (token) return [createComposerTokenNode(token)]
  return createTextContent(segment.type === 'text' ? segment.text : segment.fallbackText)
}

function restoreToken(token: ComposerToken, options: PasteOptions): ComposerToken | undefined {
  const { id, kind, label, description, promptText } = token
  if (kind === 'skill') return options.resolveSkill?.(id.replace(/^skill:/, ''))
  if (kind === 'knowledge') return options.resolveKnowledgeBase?.(id.replace(/^knowledge:/, ''))
  if (kind !== 'file') return { id, kind, label, description, promptText }
  const attachment = createComposerAttachmentFromComposerClipboardToken(token)
  return attachment && toFileToken(attachment)
}

export function createPastedContent(text: string, options: Partial<PasteOptions> = {}): ComposerNode[] {
  const link = parseComposerLink(text)
  if (link) {
    const token: ComposerToken = {
      id: `link:${uuid()}`,
      kind: 'link',
      label: link.label,
      promptText: link.url,
    }
    return [createComposerTokenNode(token)]
  }
  const { resolveSkill, resolveKnowledgeBase } = options
  const rules = [
    promptVariableRule,
    resolveKnowledgeBase && createKnowledgeBaseMarkerRule(resolveKnowledgeBase),
    resolveSkill && createSkillMarkerRule(resolveSkill),
  ].filter((rule) => rule !== undefined)
  return createComposerTokenMarkerInlineContent(text, rules).content
}

/** What is selected, with its tokens; false when it has none, and is copied as any text. */
export function copyFromComposer(editor: ComposerEditor, event: ClipboardEvent): boolean {
  const content =
    event.clipboardData && createComposerRichClipboardContentFromDraft(editor.getSelectedDraft())
  if (!content) return false
  event.preventDefault()
  event.clipboardData!.clearData()
  writeComposerClipboardData(event.clipboardData!, content)
  return true
}
