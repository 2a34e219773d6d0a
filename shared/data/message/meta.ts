import { z } from 'zod'

import { isRecord } from '../../utils/isRecord'
import { isToolPartType, type MessagePart } from './parts'

/**
 * The application's metadata of a part, stored as "zentri" in the part's provider metadata. Every field is optional,
 * since parts of all versions are read with these schemas.
 */

export const ComposerMessageTokenKindSchema = z.enum([
  'skill',
  'link',
  'file',
  'folder',
  'command',
  'knowledge',
  'reference',
  'quote',
])
export type ComposerMessageTokenKind = z.infer<typeof ComposerMessageTokenKindSchema>

const ComposerMessageFileTokenPayloadSchema = z.object({
  /** A file kind, such as "image". */
  type: z.string().optional(),
  ext: z.string().optional(),
  name: z.string().optional(),
  origin_name: z.string().optional(),
  size: z.number().optional(),
})

const ComposerMessageTokenSchema = z.object({
  id: z.string(),
  kind: ComposerMessageTokenKindSchema,
  label: z.string(),
  index: z.number(),
  /** Position of the token in the part's text. */
  textOffset: z.number(),
  icon: z.string().optional(),
  description: z.string().optional(),
  promptText: z.string().optional(),
  payload: ComposerMessageFileTokenPayloadSchema.optional(),
})
export type ComposerMessageToken = z.infer<typeof ComposerMessageTokenSchema>

/** The inline tokens of a text that a user wrote, so that it can be shown and edited as it was. */
const ComposerMessageSnapshotSchema = z.object({
  version: z.literal(1),
  tokens: z.array(ComposerMessageTokenSchema),
})
export type ComposerMessageSnapshot = z.infer<typeof ComposerMessageSnapshotSchema>

const DiagnosisResultSchema = z.object({
  summary: z.string(),
  category: z.string(),
  explanation: z.string(),
  steps: z.array(z.object({ text: z.string() })),
})
export type DiagnosisResult = z.infer<typeof DiagnosisResultSchema>

const ZentriTextMetaSchema = z.object({
  /** Citation references. */
  references: z.array(z.unknown()).optional(),
  composer: ComposerMessageSnapshotSchema.optional(),
})

const ZentriReasoningMetaSchema = z.object({
  thinkingMs: z.number().optional(),
  /** Milliseconds since 1970. */
  startedAt: z.number().optional(),
})

const ZentriToolMetaSchema = z.object({
  transport: z.string().optional(),
  toolName: z.string().optional(),
  tool: z
    .object({
      type: z.enum(['mcp', 'builtin', 'provider']).optional(),
      name: z.string().optional(),
      description: z.string().optional(),
      serverId: z.string().optional(),
      serverName: z.string().optional(),
    })
    .optional(),
})

const ZentriFileMetaSchema = z.object({
  fileEntryId: z.string().optional(),
  /** Links the part to its token in the text. */
  fileTokenSourceId: z.string().optional(),
  composerFileKind: z.literal('pasted-text').optional(),
})

const ZentriErrorMetaSchema = z.object({ diagnosis: DiagnosisResultSchema.optional() })

/** Metadata schemas by part type; the first entry whose test accepts the type applies. */
const SCHEMA_BY_PART_TYPE: readonly (readonly [(type: string) => boolean, z.ZodObject])[] = [
  [(type) => type === 'text', ZentriTextMetaSchema],
  [(type) => type === 'reasoning', ZentriReasoningMetaSchema],
  [isToolPartType, ZentriToolMetaSchema],
  [(type) => type === 'file', ZentriFileMetaSchema],
  [(type) => type === 'data-error', ZentriErrorMetaSchema],
]

type MetaSchemaOf<Type> = Type extends 'text'
  ? typeof ZentriTextMetaSchema
  : Type extends 'reasoning'
    ? typeof ZentriReasoningMetaSchema
    : Type extends 'dynamic-tool' | `tool-${string}`
      ? typeof ZentriToolMetaSchema
      : Type extends 'file'
        ? typeof ZentriFileMetaSchema
        : Type extends 'data-error'
          ? typeof ZentriErrorMetaSchema
          : never

type ZentriMetaOf<Part extends { type: string }> = z.infer<MetaSchemaOf<Part['type']>>

type Metadata = Record<string, unknown>

/** Cache of validated metadata, because views read it on every render and compare the results by identity. */
const checkedMeta = new WeakMap<object, Metadata>()

/** The application's metadata of a part. Invalid fields are left out; the others stay. */
export function readZentriMeta<Part extends MessagePart>(part: Part): ZentriMetaOf<Part> | undefined {
  const { providerMetadata, callProviderMetadata } = part as {
    providerMetadata?: Metadata
    callProviderMetadata?: Metadata
  }
  const meta = providerMetadata?.['zentri'] ?? callProviderMetadata?.['zentri']
  const schema = SCHEMA_BY_PART_TYPE.find(([accepts]) => accepts(part.type))?.[1]
  if (!schema || !isRecord(meta)) return undefined
  let checked = checkedMeta.get(meta)
  if (!checked) {
    checked = keepValidFields(schema, meta)
    checkedMeta.set(meta, checked)
  }
  return checked as ZentriMetaOf<Part>
}

/** Copies a part and merges `patch` into the application's metadata; other metadata stays. */
export function withZentriMeta<Part extends MessagePart>(part: Part, patch: ZentriMetaOf<Part>): Part {
  const metadata = (part as { providerMetadata?: Metadata }).providerMetadata
  const earlier = metadata?.['zentri']
  const zentri = { ...(isRecord(earlier) ? earlier : undefined), ...(patch as Metadata) }
  return { ...part, providerMetadata: { ...metadata, zentri } }
}

function keepValidFields(schema: z.ZodObject, meta: Metadata): Metadata {
  const checked = schema.safeParse(meta)
  if (checked.success) return checked.data
  const invalid = new Set(checked.error.issues.map((issue) => issue.path[0]))
  return schema.parse(Object.fromEntries(Object.entries(meta).filter(([field]) => !invalid.has(field))))
}
