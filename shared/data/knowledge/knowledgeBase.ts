import { z } from 'zod'

export const DEFAULT_KNOWLEDGE_BASE_STATUS = 'completed'
export const DEFAULT_KNOWLEDGE_BASE_CHUNK_SIZE = 1024
export const DEFAULT_KNOWLEDGE_BASE_CHUNK_OVERLAP = 200
/** Two line breaks in escaped form, as a user types them into the settings. */
export const DEFAULT_KNOWLEDGE_CHUNK_SEPARATOR = '\\n\\n'

const uniqueModelId = z.string().min(1)

const configuration = {
  /** Model that turns texts into vectors; without one the base is searched by keywords only. */
  embeddingModelId: uniqueModelId.nullable(),
  /** Number of dimensions of the vectors. */
  dimensions: z.int().positive().nullable(),
  rerankModelId: uniqueModelId.nullable(),
  /** Converts documents to Markdown before they are indexed. */
  fileProcessorId: z.string().min(1).nullable(),
  chunkSize: z.int().positive(),
  chunkOverlap: z.int().nonnegative(),
  chunkStrategy: z.enum(['structured', 'delimiter']),
  chunkSeparator: z.string(),
  /** Minimum relevance of a search result. */
  threshold: z.number().min(0).max(1).nullable(),
  /** Number of results of a search. */
  documentCount: z.int().positive().nullable(),
}
const name = z.string().trim().min(1)
const groupId = z.string().min(1).nullable()

/** A knowledge base as it is stored. */
export const KnowledgeBaseWriteSchema = z
  .object({
    name,
    groupId,
    /** A failed base has to be restored before anything is added to it. */
    status: z.enum(['completed', 'failed']),
    error: z.string().nullable(),
    ...configuration,
  })
  .superRefine(refineKnowledgeBaseInvariants)
type StoredKnowledgeBase = z.infer<typeof KnowledgeBaseWriteSchema>

export interface KnowledgeBase extends Omit<StoredKnowledgeBase, 'threshold' | 'documentCount'> {
  id: string
  threshold?: number
  documentCount?: number
  createdAt: string
  updatedAt: string
}

export interface ListedKnowledgeBase extends KnowledgeBase {
  /** Counts folders as well as the items in them. */
  itemCount: number
}

export const CreateKnowledgeBaseSchema = z
  .strictObject({ name, groupId, ...configuration })
  .partial()
  .required({ name: true })
  .superRefine(refineRuntimeConfig)
export type CreateKnowledgeBase = z.input<typeof CreateKnowledgeBaseSchema>

/** A new overlap without a new chunk size is checked against the stored chunk size. */
export const UpdateKnowledgeBaseSchema = z
  .strictObject({ name, groupId, ...configuration })
  .partial()
  .superRefine(refineEmbedding)
export type UpdateKnowledgeBase = z.input<typeof UpdateKnowledgeBaseSchema>

// ---- validation across fields -------------------------------------------------------------------------

type Configuration = Partial<Omit<StoredKnowledgeBase, 'status' | 'error'>>

function refineKnowledgeBaseInvariants(base: StoredKnowledgeBase, context: z.RefinementCtx): void {
  const refuse = refuseIn(context)
  if (base.status === 'failed') {
    if (!base.error) refuse('error', 'Failed knowledge base requires an error')
  } else {
    if (base.error !== null) refuse('error', 'Completed knowledge base cannot have an error')
    if ((base.embeddingModelId === null) !== (base.dimensions === null)) {
      refuse('dimensions', 'Embedding model and dimensions must be set together')
    }
  }
  refineOverlap(base, context)
  if (base.chunkStrategy === 'delimiter' && !base.chunkSeparator) {
    refuse('chunkSeparator', 'Separator is required when chunk strategy is delimiter')
  }
}

function refineRuntimeConfig(config: Configuration, context: z.RefinementCtx): void {
  refineEmbedding(config, context)
  if (config.chunkOverlap !== undefined && config.chunkSize === undefined) {
    refuseIn(context)('chunkSize', 'Chunk size is required when chunk overlap is provided')
  }
  refineOverlap(config, context)
}

function refineEmbedding({ embeddingModelId, dimensions }: Configuration, context: z.RefinementCtx): void {
  if ((embeddingModelId == null) !== (dimensions == null)) {
    refuseIn(context)('dimensions', 'Embedding model and dimensions must be provided together')
  }
}

function refineOverlap({ chunkSize, chunkOverlap }: Configuration, context: z.RefinementCtx): void {
  if (chunkSize !== undefined && chunkOverlap !== undefined && chunkOverlap >= chunkSize) {
    refuseIn(context)('chunkOverlap', 'Chunk overlap must be smaller than chunk size')
  }
}

const refuseIn = (context: z.RefinementCtx) => (field: keyof StoredKnowledgeBase, message: string) =>
  context.addIssue({ code: 'custom', path: [field], message })
