import type { KnowledgeBase, UpdateKnowledgeBase } from '@shared/data/knowledge'

/** What the form holds; numbers that are typed stay text until they are saved. */
export interface KnowledgeRagConfigFormValues extends Pick<
  KnowledgeBase,
  'fileProcessorId' | 'chunkStrategy' | 'chunkSeparator' | 'embeddingModelId' | 'rerankModelId'
> {
  chunkSize: string
  chunkOverlap: string
  documentCount: number
  threshold: number
}

/** As many as a search gives while nothing is chosen. */
const DEFAULT_DOCUMENT_COUNT = 6

export const createKnowledgeRagConfigFormValues = ({
  fileProcessorId,
  chunkStrategy,
  chunkSeparator,
  embeddingModelId,
  rerankModelId,
  chunkSize,
  chunkOverlap,
  documentCount = DEFAULT_DOCUMENT_COUNT,
  threshold = 0,
}: KnowledgeBase): KnowledgeRagConfigFormValues => ({
  fileProcessorId,
  chunkStrategy,
  chunkSeparator,
  embeddingModelId,
  rerankModelId,
  chunkSize: String(chunkSize),
  chunkOverlap: String(chunkOverlap),
  documentCount,
  threshold,
})

const FAULTS = {
  chunkSizeInvalid: 'knowledge.rag.chunk_size_invalid',
  chunkOverlapInvalid: 'knowledge.rag.chunk_overlap_invalid',
  chunkOverlapMustBeSmaller: 'knowledge.rag.chunk_overlap_must_be_smaller',
  chunkSeparatorRequired: 'knowledge.rag.chunk_separator_required',
} as const
type ChunkFaults = Partial<
  Record<'chunkSize' | 'chunkOverlap' | 'chunkSeparator', (typeof FAULTS)[keyof typeof FAULTS]>
>

/** A whole number of 0 or more, or none. Half of the world writes "1.500" for "1,500". */
const toCount = (text: string): number | undefined =>
  /^(?:\d+|\d{1,3}(?:[.,'’\s]\d{3})+)$/.test(text.trim()) ? Number(text.replaceAll(/\D/g, '')) : undefined

/** What is wrong, as the text to show, by field. An empty number only waits to be filled in. */
function getKnowledgeRagChunkFaults(values: KnowledgeRagConfigFormValues): ChunkFaults {
  const faults: ChunkFaults = {}
  const size = toCount(values.chunkSize)
  const overlap = toCount(values.chunkOverlap)
  if (values.chunkSize && !size) faults.chunkSize = FAULTS.chunkSizeInvalid
  if (values.chunkOverlap && overlap === undefined) faults.chunkOverlap = FAULTS.chunkOverlapInvalid
  if (size && overlap !== undefined && overlap >= size) {
    faults.chunkOverlap = FAULTS.chunkOverlapMustBeSmaller
  }
  if (values.chunkStrategy === 'delimiter' && !values.chunkSeparator) {
    faults.chunkSeparator = FAULTS.chunkSeparatorRequired
  }
  return faults
}

const keysOf = (values: KnowledgeRagConfigFormValues) => Object.keys(values) as (keyof typeof values)[]

export function getKnowledgeRagConfigFormState(
  initial: KnowledgeRagConfigFormValues,
  values: KnowledgeRagConfigFormValues,
) {
  const faults = getKnowledgeRagChunkFaults(values)
  const isDirty = keysOf(values).some((key) => values[key] !== initial[key])
  const isFilled = Boolean(values.chunkSize.trim() && values.chunkOverlap.trim())
  return { faults, isDirty, canSave: isDirty && isFilled && Object.keys(faults).length === 0 }
}

/** What has changed, without the embedding model: that needs more than being stored. */
export function buildKnowledgeRagConfigPatch(
  initial: KnowledgeRagConfigFormValues,
  values: KnowledgeRagConfigFormValues,
): UpdateKnowledgeBase {
  const changed = keysOf(values)
    .filter((key) => key !== 'embeddingModelId' && values[key] !== initial[key])
    .map((key) => [key, key === 'chunkSize' || key === 'chunkOverlap' ? toCount(values[key]) : values[key]])
  return Object.fromEntries(changed) as UpdateKnowledgeBase
}

/**
 * What another embedding model asks for: nothing while the base is empty, vectors for what it holds where it had none,
 * and otherwise a new base, since vectors of two models can't be compared.
 */
export function resolveEmbeddingModelChangeRoute(
  itemCount: number,
  initialModelId: string | null,
): 'update' | 'enable-in-place' | 'restore' {
  if (itemCount === 0) return 'update'
  return initialModelId === null ? 'enable-in-place' : 'restore'
}
