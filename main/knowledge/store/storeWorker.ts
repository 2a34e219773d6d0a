import '../../core/endWhenAsked.ts'

import { parentPort } from 'node:worker_threads'

import { chunkKnowledgeDocuments, type ChunkedMaterial } from './chunking.ts'
import { createKnowledgeIndexStoreAtPath, type KnowledgeIndexStore } from './KnowledgeIndexStore.ts'
import { hashEmbeddingText } from './materialRows.ts'

/** The thread in which all indexes are written and searched, and documents are cut for them. */

const stores = new Map<string, KnowledgeIndexStore>()

const hash = ({ contentText, chunks }: ChunkedMaterial) => ({
  contentText,
  chunks: chunks.map((chunk) => ({ ...chunk, hash: hashEmbeddingText(chunk.text) })),
})

const tasks = {
  open(baseId: string, file: string) {
    let storedVersion: number | undefined
    const store = createKnowledgeIndexStoreAtPath(file, {
      baseId,
      onReset: (stored) => (storedVersion = stored),
    })
    stores.set(baseId, store)
    return { storedVersion, hasAnyMaterial: store.hasAnyMaterial() }
  },
  close(baseId: string) {
    stores.get(baseId)?.close()
    stores.delete(baseId)
  },
  call(baseId: string, method: keyof KnowledgeIndexStore, ...values: unknown[]) {
    const store = stores.get(baseId)
    if (!store) throw new Error('Knowledge index store driver is closed')
    return (store[method] as (...values: unknown[]) => unknown)(...values)
  },
  chunk: (...values: Parameters<typeof chunkKnowledgeDocuments>) => hash(chunkKnowledgeDocuments(...values)),
  hash,
}
export type StoreTasks = typeof tasks

export interface StoreOrder {
  id: number
  task: keyof StoreTasks
  values: unknown[]
}
export type StoreReply = { id: number } & ({ value: unknown } | { error: unknown })

parentPort!.on('message', async ({ id, task, values }: StoreOrder) => {
  try {
    const value = await (tasks[task] as (...values: unknown[]) => unknown)(...values)
    parentPort!.postMessage({ id, value } satisfies StoreReply)
  } catch (error) {
    parentPort!.postMessage({ id, error } satisfies StoreReply)
  }
})
