import { isRecord } from '@shared/utils/isRecord'

/** What requests of the Responses API are made of. */

type Item = Record<string, unknown>

export const isInstruction = (item: unknown): item is Item =>
  isRecord(item) && (item['role'] === 'developer' || item['role'] === 'system')

export function textOfItem({ content }: Item): string {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content
    .map((part) => (isRecord(part) && typeof part['text'] === 'string' ? part['text'] : ''))
    .join('')
}
