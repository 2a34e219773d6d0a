import {
  CONTAINER_CHILD_FAILURE_ERROR,
  getKnowledgeItemDisplayTitle,
  type KnowledgeItem,
  type KnowledgeItemStatus,
  type KnowledgeItemType,
} from '@shared/data/knowledge'

import { withoutAttempts } from '@renderer/services/errors'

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
  const origin = item.type === 'url' ? item.data.url : item.data.source
  return item.groupId !== null || origin === getKnowledgeItemDisplayTitle(item) ? undefined : origin
}

/** What readers of web pages say, and what a person can make of it. */
const PAGE_FAILURES = [
  ['Unsafe remote url', 'knowledge.data_source.page.private'],
  ['Web fetch failed', 'knowledge.data_source.page.unreachable'],
  ['Knowledge URL returned empty', 'knowledge.data_source.page.empty'],
] as const

export function explainItemError(item: KnowledgeItem, error: string, t: (key: string) => string): string {
  if (error === CONTAINER_CHILD_FAILURE_ERROR) return t('knowledge.data_source.folder_failed')
  const page = PAGE_FAILURES.find(([beginning]) => item.type === 'url' && error.startsWith(beginning))
  return page ? t(page[1]) : withoutAttempts(error.replace(`${getKnowledgeItemDisplayTitle(item)}: `, ''))
}
