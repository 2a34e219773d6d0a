import { cutAtWord } from '@shared/utils/cutAtWord'
import { isRecord } from '@shared/utils/isRecord'
import { count } from 'drizzle-orm'
import { v4 } from 'uuid'

import { generateOrderKeySequenceBetween } from '../../db/orderKeys'
import { promptTable } from '../../db/schema'
import { isUsableId, readList, readText, readTime } from '../legacyValues'
import type { MigrationContext, Migrator } from '../types'
import { writeEach } from '../writeEach'

type PromptRow = typeof promptTable.$inferInsert

/** Quick phrases, of single assistants and for all of them, which now stand in one list. */
export class PromptMigrator implements Migrator {
  readonly id = 'prompt'
  private phrases: unknown[] = []

  async prepare({ old }: MigrationContext): Promise<number> {
    const owners = [
      ...readList(old.find('assistants')),
      ...readList(old.find('assistantPresets')),
      old.find('defaultAssistant'),
    ]
    // What is no list counts as one phrase, which can't be read then.
    const own = owners.flatMap((owner) => (isRecord(owner) ? (owner.regularPhrases ?? []) : []))
    this.phrases = [...own, ...(await old.dexieExport.readTable('phrases'))]
    return this.phrases.length
  }

  async execute(context: MigrationContext): Promise<void> {
    const now = Date.now()
    const taken = new Set<string>()
    const rows: PromptRow[] = []
    const orderKeys = generateOrderKeySequenceBetween(undefined, undefined, this.phrases.length)
    for (const phrase of this.phrases) {
      const content = isRecord(phrase) ? readText(phrase.content) : undefined
      if (!isRecord(phrase) || !content) {
        context.skip('without_text', (isRecord(phrase) && readText(phrase.title)) || '')
        continue
      }
      const id = isUsableId(phrase.id) && !taken.has(phrase.id) ? phrase.id : v4()
      taken.add(id)
      const createdAt = readTime(phrase.createdAt) ?? readTime(phrase.updatedAt) ?? now
      rows.push({
        id,
        title: readText(phrase.title)?.trim() || firstWords(content),
        content,
        orderKey: orderKeys[rows.length]!,
        createdAt,
        updatedAt: readTime(phrase.updatedAt) ?? createdAt,
      })
    }
    await writeEach(context, rows, {
      nameOf: (row) => row.title,
      write: (tx, row) => tx.insert(promptTable).values(row).run(),
    })
  }

  validate({ database }: MigrationContext): number {
    return database.getDb().select({ count: count() }).from(promptTable).get()!.count
  }
}

/** Today every prompt needs a title. */
const firstWords = (content: string): string => cutAtWord(content.trim().split('\n', 1)[0]!, 60) || '…'
