import { type ComposerMessageTokenKind, ComposerMessageTokenKindSchema } from '@shared/data/message'

/** Which kinds of tokens there are, what each may do, and how tokens are named. */

const MESSAGE_TOKEN_KINDS = ComposerMessageTokenKindSchema.options
const DRAFT_TOKEN_KINDS = [...MESSAGE_TOKEN_KINDS, 'promptVariable'] as const
export type ComposerTokenKind = (typeof DRAFT_TOKEN_KINDS)[number]

const isOneOf =
  <Kind extends string>(...kinds: readonly Kind[]) =>
  (kind: unknown): kind is Kind =>
    (kinds as readonly unknown[]).includes(kind)

export const isComposerDraftTokenKind = isOneOf(...DRAFT_TOKEN_KINDS)
export const isComposerInputTokenKind = isComposerDraftTokenKind
/** Kept with the sent message; a variable has become text by then. */
export const isComposerMessageTokenKind = isOneOf<ComposerMessageTokenKind>(...MESSAGE_TOKEN_KINDS)
/** What the chip stands for is sent to the model. */
export const isComposerPromptTokenKind = isOneOf(
  'link',
  'folder',
  'reference',
  'quote',
  'command',
  'promptVariable',
)

/** UTF-16 units; what goes beyond it is dropped without a word. */
export const COMPOSER_INPUT_MAX_LENGTH = 100_000

export function normalizePromptText(kind: ComposerTokenKind, value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  return isComposerPromptTokenKind(kind) || value.trim() ? value : ''
}

// ---- ids ------------------------------------------------------------------------------------------------

const FILE = 'file:'

/** Ties an attachment, its chip in the text and its part in the message together. */
export const createComposerFileTokenSourceId = (): string => crypto.randomUUID()

const composerFileTokenIdFromSourceId = (sourceId: string): string => `${FILE}${sourceId}`

export const readComposerFileTokenIdSuffix = (tokenId: string): string | undefined =>
  tokenId.startsWith(FILE) ? tokenId.slice(FILE.length) || undefined : undefined

/** A file's place on this computer, or an address. As the name of a token it would travel with every copied text. */
export const isComposerFileTokenPathLike = (text: string): boolean =>
  /^(?:[\\/~]|\.{1,2}[\\/]|[a-z]:[\\/]|[a-z][\w+.-]*:\/\/)/i.test(text.trim())

/** Of an attachment, or of what a file part notes of it. */
export const getComposerFileTokenSourceId = ({
  fileTokenSourceId: id,
}: {
  fileTokenSourceId?: string
} = {}): string | undefined => (id && !isComposerFileTokenPathLike(id) ? id : undefined)

export const withComposerFileTokenSourceId = <File extends { fileTokenSourceId?: string }>(
  file: File,
): File & { fileTokenSourceId: string } => ({
  ...file,
  fileTokenSourceId: getComposerFileTokenSourceId(file) ?? createComposerFileTokenSourceId(),
})

const composerKnowledgeBaseTokenId = ({ id }: { id: string }): string => `knowledge:${id}`

export const chatComposerTokenId = {
  file: (attachment: { fileTokenSourceId: string }) =>
    composerFileTokenIdFromSourceId(attachment.fileTokenSourceId),
  knowledge: composerKnowledgeBaseTokenId,
}

export const agentComposerTokenId = {
  ...chatComposerTokenId,
  skill: ({ id, name }: { id?: string; name: string }) => `skill:${id ?? name}`,
}
