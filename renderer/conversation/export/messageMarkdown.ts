import { isSystemProviderId } from '@shared/data/provider/systemProviders'
import { getProviderLabelKey } from '@shared/data/provider/labels'
import {
  getTopLevelPartEntries,
  type MessagePart,
  type MessageSnapshot,
  readZentriMeta,
} from '@shared/data/message'
import { renameFootnotes } from '@shared/markdown/footnotes'
import { keepLines } from '@shared/markdown/keepLines'
import { mendMarkdown } from '@shared/markdown/mendMarkdown'
import { mendFormulas } from '@shared/markdown/mendTex'
import { toStandardBold } from '@shared/markdown/standardBold'
import { toPlainMarkdown } from '@shared/markdown/toPlainMarkdown'

import { getComposerTextFromMessage } from '@renderer/components/composer/clipboard'
import { formatCitations } from '@renderer/components/message/citations/formatCitations'
import { stripCitationMarkers } from '@renderer/components/message/citations/markers'
import type { CitationRecord } from '@renderer/components/message/citations/record'
import { convertReferencesToCitations } from '@renderer/components/message/citations/references'
import { toExportableCitations } from '@renderer/components/message/citations/toolCitations'
import { findPictures, isPicture, toMarkdownImage } from '@renderer/components/message/paintedPictures'
import i18n from '@renderer/i18n'
import { preferenceService } from '@renderer/services/PreferenceService'

import { getCitationContent, getRenderableTextContent } from '@renderer/services/generate/messageText'
import { type CitationNumbers, formatCitationsAsFootnotes, processCitations } from './citations'

/** A message as every export reads it. */
export interface ExportedMessage {
  id?: string
  role: string
  parts: MessagePart[]
  createdAt?: string
  /** Who answered; absent: as the snapshot says. */
  model?: { name: string; provider: string }
  messageSnapshot?: MessageSnapshot
}

// ---- what a message says ------------------------------------------------------------------------------------

const MAIN_PARTS: ReadonlySet<string> = new Set(['text', 'data-code'])

export const getMainTextContent = (
  { parts }: Pick<ExportedMessage, 'parts'>,
  pictures?: ReadonlyMap<MessagePart, string>,
): string =>
  getTopLevelPartEntries(parts)
    .map(
      ({ part }) =>
        pictures?.get(part) ??
        (MAIN_PARTS.has(part.type) ? mendMarkdown(getRenderableTextContent(part)) : ''),
    )
    .filter(Boolean)
    .join('\n\n')

/** As notes refer to theirs. */
async function writePictures(parts: readonly MessagePart[]): Promise<ReadonlyMap<MessagePart, string>> {
  const found = await findPictures(parts)
  const write = (pictures: readonly { name: string; url: string }[]) =>
    pictures.map(({ name, url }) => toMarkdownImage(name, url)).join('\n\n')
  return new Map(Array.from(found, ([part, pictures]) => [part, write(pictures)]))
}

export const getThinkingContent = ({ parts }: Pick<ExportedMessage, 'parts'>): string =>
  parts.flatMap((part) => (part.type === 'reasoning' ? part.text : [])).join('\n\n')

const REASONING_HTML = {
  ALLOWED_TAGS:
    'br p div span strong b em i u s del mark small sup sub h1 h2 h3 h4 h5 h6 blockquote ul ol li code pre kbd var samp table thead tbody tfoot tr td th hr'.split(
      ' ',
    ),
  ALLOWED_ATTR: ['class', 'title', 'lang', 'dir', 'data-language', 'colspan', 'rowspan', 'start', 'type'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
}

/** Reasoning as HTML on one line, since it stands within HTML. */
async function sanitizeReasoningContent(text: string): Promise<string> {
  const { default: purifier } = await import('dompurify')
  return purifier.sanitize(text.replaceAll(/\r\n?|\n/g, '<br>'), REASONING_HTML)
}

// ---- its sources ----------------------------------------------------------------------------------------

interface ExportedCitations {
  content: string
  /** A line for each source. */
  citation: string
  numbers: CitationNumbers
}

/** The text with its sources as numbers in brackets, and the list of them. */
function exportCitations(content: string, { role, parts }: ExportedMessage): ExportedCitations {
  if (role === 'user') return { content, citation: '', numbers: new Map() }
  const stored = parts.flatMap((part) =>
    part.type === 'text' ? convertReferencesToCitations(readZentriMeta(part)?.references ?? []) : [],
  )
  if (stored.length > 0) return { content, citation: formatCitations(stored), numbers: numbersOf(stored) }
  const listed = getCitationContent({ parts })
  if (listed) {
    const numbers = Array.from(listed.matchAll(/^\[(\d+)\] /gm), ([, number]) => Number(number))
    return { content, citation: listed, numbers: new Map(numbers.map((number) => [number, number])) }
  }
  const { content: numbered, cited } = toExportableCitations(content, parts)
  return { content: numbered, citation: formatCitations(cited), numbers: numbersOf(cited) }
}

const numbersOf = (citations: readonly CitationRecord[]): CitationNumbers =>
  new Map(
    citations.flatMap(({ number, otherNumbers = [] }) =>
      [number, ...otherNumbers].map((shown) => [shown, number] as const),
    ),
  )

// ---- as Markdown ----------------------------------------------------------------------------------------

const readPreferences = () =>
  preferenceService.getMultiple({
    showsModel: 'data.export.markdown.show_model_name',
    showsProvider: 'data.export.markdown.show_model_provider',
    usesDollars: 'data.export.markdown.force_dollar_math',
    excludesCitations: 'data.export.markdown.exclude_citations',
    standardizesCitations: 'data.export.markdown.standardize_citations',
  })

export async function getRoleText(
  role: string,
  modelName: string | undefined,
  providerId: string | undefined,
  author: MessageSnapshot | undefined,
): Promise<string> {
  if (role === 'user') return `🧑‍💻 ${i18n.t('common.user')}`
  if (role === 'system') return `🤖 ${i18n.t('globalSearch.messageSearch.roles.system')}`
  const { showsModel, showsProvider } = await readPreferences()
  const model = showsModel ? modelName : undefined
  const names = [
    model ? author?.name : author?.name || i18n.t('common.assistant'),
    model,
    showsProvider && nameOfProvider(providerId),
  ]
  return `${author?.emoji || '🤖'} ${names.filter(Boolean).join(' | ')}`
}

const nameOfProvider = (id: string | undefined): string | undefined =>
  id && isSystemProviderId(id) ? i18n.t(getProviderLabelKey(id), { defaultValue: id }) : id

async function createBaseMarkdown(
  message: ExportedMessage,
  includeReasoning = false,
  excludeCitations = false,
  normalizeCitations = true,
) {
  const { usesDollars } = await readPreferences()
  const toMath = (text: string) =>
    toStandardBold(keepLines(usesDollars ? mendFormulas(toPlainMarkdown(text)) : text, { isAnswer: true }))
  const { role, messageSnapshot } = message
  const model = message.model ?? messageSnapshot?.model
  const titleSection = `## ${await getRoleText(role, model?.name, model?.provider, messageSnapshot)}`

  const thoughts = includeReasoning ? getThinkingContent(message) : ''
  const reasoningSection = thoughts ? foldReasoning(toMath(await cleanReasoning(thoughts))) : ''

  const pictures = role === 'user' ? undefined : await writePictures(message.parts)
  const text = getComposerTextFromMessage(message, getMainTextContent(message, pictures))
  // Files that stood before a question leave blanks; four of them would make it code.
  const said = role === 'user' ? text.trim() : text
  const exported = exportCitations(said, message)
  const { numbers } = exported
  const content = toMath(exported.content)
  if (excludeCitations) {
    return {
      titleSection,
      reasoningSection,
      contentSection: processCitations(content, 'remove', numbers),
      citation: '',
    }
  }
  if (!normalizeCitations) {
    return { titleSection, reasoningSection, contentSection: content, citation: exported.citation }
  }
  return {
    titleSection,
    reasoningSection,
    contentSection: processCitations(content, 'normalize', numbers),
    citation: formatCitationsAsFootnotes(exported.citation),
  }
}

const cleanReasoning = async (thoughts: string) =>
  stripCitationMarkers(await sanitizeReasoningContent(thoughts.replace(/^<think>\n?/, '')))

const foldReasoning = (reasoning: string) =>
  [
    '<div style="border: 2px solid #dddddd; border-radius: 10px;">',
    '  <details style="padding: 5px;">',
    `    <summary>${i18n.t('common.reasoning_content')}</summary>`,
    `    ${reasoning}`,
    '  </details>',
    '</div>',
    '',
  ].join('\n')

async function toMarkdown(message: ExportedMessage, includesReasoning: boolean, excludeCitations?: boolean) {
  const { excludesCitations, standardizesCitations } = await readPreferences()
  const { titleSection, reasoningSection, contentSection, citation } = await createBaseMarkdown(
    message,
    includesReasoning,
    excludeCitations ?? excludesCitations,
    standardizesCitations,
  )
  const reasoning = includesReasoning ? [reasoningSection] : []
  // Without an empty line the list of sources would go on in the last sentence.
  const sources = citation ? ['', citation] : ['']
  return [titleSection, '', ...reasoning, contentSection, ...sources].join('\n')
}

export const messageToMarkdown = (message: ExportedMessage, excludeCitations?: boolean): Promise<string> =>
  toMarkdown(message, false, excludeCitations)

export const messageToMarkdownWithReasoning = (
  message: ExportedMessage,
  excludeCitations?: boolean,
): Promise<string> => toMarkdown(message, true, excludeCitations)

/** An answer that has failed would be a heading with nothing below it. */
export const hasContent = (message: ExportedMessage, includesReasoning = false): boolean =>
  message.role !== 'assistant' ||
  getMainTextContent(message).trim() !== '' ||
  (includesReasoning && getThinkingContent(message) !== '')

export async function messagesToMarkdown(
  messages: readonly ExportedMessage[],
  includesReasoning = false,
  excludeCitations?: boolean,
): Promise<string> {
  const texts: string[] = []
  const footnotes = new Set<string>()
  const told = messages.filter(
    (message) => hasContent(message, includesReasoning) || message.parts.some(isPicture),
  )
  for (const message of told) {
    const text = await toMarkdown(message, includesReasoning, excludeCitations)
    texts.push(renameFootnotes(text, footnotes).trimEnd())
  }
  return texts.join('\n\n')
}
