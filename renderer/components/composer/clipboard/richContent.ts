import type { MessagePart } from '@shared/data/message'
import { toLineFeeds } from '@shared/utils/toLineFeeds'

import { loggerService } from '@renderer/services/LoggerService'

import type { ComposerDraft } from '../document/draft'
import {
  COMPOSER_FRAGMENT_TYPE,
  type ComposerClipboardFragment,
  createComposerClipboardFragment,
  readComposerClipboardFragment,
} from './fragment'
import {
  type ComposerClipboardProjection,
  joinProjections,
  projectComposerClipboardPartGroup,
  projectDraft,
} from './projection'

const logger = loggerService.withContext('ComposerClipboard')

/** A text for the clipboard, in every form that a target may want. */
interface RichClipboardContent {
  plainText: string
  html: string
  customFormats: Record<string, string>
}

/** Undefined for a text without tokens: it is copied as text. */
function createComposerRichClipboardContentFromProjection({
  plainText,
  segments,
  hasToken,
}: ComposerClipboardProjection): RichClipboardContent | undefined {
  if (!hasToken || !plainText) return undefined
  return {
    plainText,
    html: toHtml(plainText),
    customFormats: { [COMPOSER_FRAGMENT_TYPE]: createComposerClipboardFragment(segments) },
  }
}

function toHtml(text: string): string {
  const element = document.createElement('div')
  element.textContent = text
  return `<p>${element.innerHTML.replaceAll(/\r\n?|\n/g, '<br>')}</p>`
}

export const createComposerRichClipboardContentFromPartGroups = (
  groups: readonly (readonly MessagePart[])[],
  separator: string,
): RichClipboardContent | undefined =>
  createComposerRichClipboardContentFromProjection(
    joinProjections(groups.map(projectComposerClipboardPartGroup), separator),
  )

export const createComposerRichClipboardContentFromParts = (parts: readonly MessagePart[]) =>
  createComposerRichClipboardContentFromPartGroups([parts], '')

/** Of what is selected in the composer. */
export const createComposerRichClipboardContentFromDraft = (draft: ComposerDraft) =>
  createComposerRichClipboardContentFromProjection(projectDraft(draft, () => true))

// ---- the clipboard ----------------------------------------------------------------------------------------

/** Some systems keep no formats of one's own, so the window remembers what it wrote last. */
let lastWrite: { plainText: string; fragment: ComposerClipboardFragment } | undefined

function remember({ plainText, customFormats }: RichClipboardContent): void {
  const fragment = readComposerClipboardFragment(customFormats[COMPOSER_FRAGMENT_TYPE])
  lastWrite = fragment && { plainText: toLineFeeds(plainText), fragment }
}

export async function writeComposerRichClipboardContent(content: RichClipboardContent): Promise<void> {
  lastWrite = undefined
  const { plainText, html, customFormats } = content
  if (typeof ClipboardItem === 'undefined') return navigator.clipboard.writeText(plainText)
  const toBlob = (type: string, text: string) => [type, new Blob([text], { type: type.replace(/^web /, '') })]
  const base = [toBlob('text/plain', plainText), toBlob('text/html', html)]
  const own = Object.entries(customFormats)
    .filter(([type]) => ClipboardItem.supports(type))
    .map(([type, text]) => toBlob(type, text))
  const write = (items: unknown[][]) =>
    navigator.clipboard.write([new ClipboardItem(Object.fromEntries(items) as Record<string, Blob>)])
  if (own.length > 0) {
    try {
      await write([...base, ...own])
      return remember(content)
    } catch (error) {
      logger.warn(
        'Failed to write composer clipboard custom formats, falling back to text-only data',
        error as Error,
      )
    }
  }
  await write(base)
}

/** For the copying of a selection, which has a clipboard of its own. */
export function writeComposerClipboardData(data: DataTransfer, content: RichClipboardContent): void {
  data.setData('text/plain', content.plainText)
  data.setData('text/html', content.html)
  for (const [type, text] of Object.entries(content.customFormats)) data.setData(type, text)
  remember(content)
}

export const readComposerClipboardFragmentFromDataTransfer = (data: DataTransfer) =>
  readComposerClipboardFragment(data.getData(COMPOSER_FRAGMENT_TYPE))

/** What this window wrote last, when that is what is pasted. */
export const readComposerClipboardFragmentFromSessionCache = (
  pastedText: string,
): ComposerClipboardFragment | undefined =>
  lastWrite?.plainText === toLineFeeds(pastedText) ? lastWrite.fragment : undefined
