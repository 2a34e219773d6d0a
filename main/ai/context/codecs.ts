import { isRecord } from '@shared/utils/isRecord'

/** The long texts of an output, apart from the rest: what a list of results is stays readable without them. */
export interface ToolOutputCodec {
  /** Null when the output isn't of the codec's kind. */
  deflate(value: unknown): { skeleton: unknown; blobs: { key: string; text: string }[] } | null
  /** With other texts in their places. */
  assemble(skeleton: unknown, texts: ReadonlyMap<string, string>): unknown
  /** What stands for a text that lies elsewhere. */
  snippet(text: string): string
}

const SNIPPET_CHARS = 200

const snippet = (text: string): string =>
  text.length > SNIPPET_CHARS ? `${text.slice(0, SNIPPET_CHARS).trimEnd()}…` : text

/** For lists of records, such as search results, with their text in one field. */
export function makeEntitiesCodec({ contentKey }: { contentKey: string }): ToolOutputCodec {
  const keyOf = (index: number) => `/${index}/${contentKey}`
  return {
    deflate(value) {
      if (!Array.isArray(value) || value.length === 0) return null
      const blobs = value.flatMap((item: unknown, index) => {
        const text = isRecord(item) && item[contentKey]
        return typeof text === 'string' ? [{ key: keyOf(index), text }] : []
      })
      return blobs.length === value.length ? { skeleton: value, blobs } : null
    },
    assemble: (skeleton, texts) =>
      (skeleton as Record<string, unknown>[]).map((item, index) =>
        withText(item, contentKey, texts.get(keyOf(index))),
      ),
    snippet,
  }
}

/** For one record with a long text in one field. */
export function makeTextFieldCodec({ textKey }: { textKey: string }): ToolOutputCodec {
  const key = `/${textKey}`
  return {
    deflate(value) {
      const text = isRecord(value) && value[textKey]
      return typeof text === 'string' ? { skeleton: value, blobs: [{ key, text }] } : null
    },
    assemble: (skeleton, texts) => withText(skeleton as Record<string, unknown>, textKey, texts.get(key)),
    snippet,
  }
}

const withText = (item: Record<string, unknown>, field: string, text: string | undefined) =>
  text === undefined || text === item[field] ? item : { ...item, [field]: text }
