import { DOCUMENT_FAULTS } from '@shared/data/file'
import {
  CONTAINER_CHILD_FAILURE_ERROR,
  EMPTY_DIRECTORY_ERROR,
  getKnowledgeItemDisplayTitle,
  KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED,
  type KnowledgeItem,
  type KnowledgeItemStatus,
  type KnowledgeItemType,
  NO_TEXT_ERROR,
} from '@shared/data/knowledge'
import { readableAddress } from '@shared/utils/readableAddress'
import type { TFunction } from 'i18next'

import { classifyError, formatErrorMessage, withoutAttempts } from '@renderer/services/errors'

/** What can be put into a base, in the order in which it is offered. */
export const SOURCE_TYPES: readonly { value: KnowledgeItemType; labelKey: string }[] = [
  { value: 'file', labelKey: 'knowledge.data_source.types.file' },
  { value: 'directory', labelKey: 'knowledge.data_source.types.directory' },
  { value: 'url', labelKey: 'knowledge.data_source.types.url' },
  { value: 'note', labelKey: 'knowledge.data_source.types.note' },
]

interface DataSourceStatus {
  kind: 'completed' | 'failed' | 'processing'
  labelKey: string
  textClassName: string
}

const working = (labelKey: string): DataSourceStatus => ({
  kind: 'processing',
  labelKey,
  textClassName: 'text-muted-foreground',
})
const WAITING = working('knowledge.data_source.status.pending')

const STATUSES: Partial<Record<KnowledgeItemStatus | 'idle', DataSourceStatus>> = {
  completed: {
    kind: 'completed',
    labelKey: 'knowledge.data_source.status.ready',
    textClassName: 'text-success',
  },
  failed: {
    kind: 'failed',
    labelKey: 'knowledge.data_source.status.error',
    textClassName: 'text-destructive',
  },
  embedding: working('knowledge.data_source.status.embedding'),
  reading: working('knowledge.data_source.status.reading'),
  processing: working('knowledge.status.processing'),
  idle: WAITING,
  preparing: WAITING,
}

export const resolveDataSourceStatus = (status: KnowledgeItemStatus): DataSourceStatus =>
  STATUSES[status] ?? working('knowledge.data_source.status.chunking')

/** Where an item comes from, as far as its title and its folder don't say it. */
export function getItemOrigin(item: KnowledgeItem): string | undefined {
  const origin = item.type === 'url' ? readableAddress(item.data.url) : item.data.source
  return item.groupId !== null || origin === getKnowledgeItemDisplayTitle(item) ? undefined : origin
}

/** Why sources can't be read, in the words that their records keep, and what pages say of it. */
const FAILURES = [
  [CONTAINER_CHILD_FAILURE_ERROR, 'knowledge.data_source.folder_failed'],
  [EMPTY_DIRECTORY_ERROR, 'knowledge.data_source.empty_folder'],
  [KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED, 'knowledge.data_source.failure.interrupted'],
  [DOCUMENT_FAULTS.locked, 'file_preview.locked.title'],
  [DOCUMENT_FAULTS.damaged, 'knowledge.data_source.failure.damaged'],
  [DOCUMENT_FAULTS['too-large'], 'file_preview.too_large.title'],
  [DOCUMENT_FAULTS.unsupported, 'knowledge.data_source.failure.unsupported'],
  [`${NO_TEXT_ERROR} `, 'knowledge.data_source.failure.no_text_scan'],
  [NO_TEXT_ERROR, 'knowledge.data_source.failure.no_text'],
  ['Without an API key', 'error.provider_key_missing'],
  ['Unsafe remote url', 'knowledge.data_source.page.private'],
  ['Web fetch failed', 'knowledge.data_source.page.unreachable'],
  ['Knowledge URL returned empty', 'knowledge.data_source.page.empty'],
] as const

export function explainItemError(item: KnowledgeItem, error: string, t: TFunction): string {
  const words = error.replace(`${getKnowledgeItemDisplayTitle(item)}: `, '')
  const [, textKey] = FAILURES.find(([beginning]) => words.startsWith(beginning)) ?? []
  if (!textKey) return explainWords(words, t)
  return t(textKey, { setting: t('knowledge.rag.file_processing') })
}

/** Of what a service has answered, the record keeps the words alone. */
function explainWords(words: string, t: TFunction): string {
  const message = formatErrorMessage({ message: words })
  const { category, i18nKey } = classifyError({ message: words })
  return message !== withoutAttempts(words) || category === 'unknown' ? message : t(i18nKey)
}
