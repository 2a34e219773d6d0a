import { createUniqueModelId, isUniqueModelId, isUsableModelId } from '@shared/data/model'
import { isRecord } from '@shared/utils/isRecord'
import { count } from 'drizzle-orm'
import { v4 } from 'uuid'

import { isOneOf } from '../../db/dataSource'
import { generateOrderKeySequenceBetween } from '../../db/orderKeys'
import { fileEntryTable, paintingFileRefTable, paintingTable } from '../../db/schema'
import { FileRefService } from '../../file/FileRefService'
import { replacePaintingFilesTx } from '../../painting/paintingFileRefs'
import { isUsableId, readList, readText, readTime } from '../legacyValues'
import { legacyModelToUniqueId } from '../messages/legacyModel'
import type { MigrationContext, Migrator } from '../types'
import { writeEach } from '../writeEach'

type OldPainting = Record<string, unknown>
interface NewPainting {
  row: typeof paintingTable.$inferInsert & { id: string; prompt: string }
  files: { output: string[]; input: string[] }
}

/** Each service had a page of its own, with a list of its own. */
const PROVIDERS: Readonly<Record<string, string>> = {
  siliconflow_paintings: 'silicon',
  tokenflux_paintings: 'tokenflux',
  zhipu_paintings: 'zhipu',
  aihubmix_image_generate: 'aihubmix',
  aihubmix_image_remix: 'aihubmix',
  aihubmix_image_edit: 'aihubmix',
  aihubmix_image_upscale: 'aihubmix',
  openai_image_generate: 'new-api',
  openai_image_edit: 'new-api',
  ovms_paintings: 'ovms',
  ppio_draw: 'ppio',
  ppio_edit: 'ppio',
  dmxapi_paintings: 'dmxapi',
}

/** What models have painted, with the pictures that went in and came out. */
export class PaintingMigrator implements Migrator {
  readonly id = 'painting'
  private listed: { list: string; painting: unknown }[] = []

  prepare({ old }: MigrationContext): number {
    const paintings = old.reduxState.getCategory('paintings')
    const lists = isRecord(paintings) ? paintings : {}
    this.listed = Object.keys(PROVIDERS).flatMap((list) =>
      readList(lists[list])
        // A page kept an empty one open for the next picture.
        .filter((painting) => !isRecord(painting) || !isBlank(painting, list))
        .map((painting) => ({ list, painting })),
    )
    return this.listed.length
  }

  async execute(context: MigrationContext): Promise<void> {
    const orderKeys = generateOrderKeySequenceBetween(undefined, undefined, this.listed.length)
    const taken = new Set<string>()
    const paintings = this.listed.flatMap(({ list, painting }, index): NewPainting[] => {
      if (!isRecord(painting)) {
        context.skip('damaged', '')
        return []
      }
      const id = isUsableId(painting.id) && !taken.has(painting.id) ? painting.id : v4()
      taken.add(id)
      return [transformPainting(painting, { id, list, orderKey: orderKeys[index]! })]
    })
    await writeEach(context, paintings, {
      nameOf: ({ row }) => row.prompt,
      write(tx, { row, files }) {
        tx.insert(paintingTable).values(row).run()
        replacePaintingFilesTx(tx, row.id, files)
      },
    })
    letGoWithPaintings(context)
  }

  validate({ database }: MigrationContext): number {
    return database.getDb().select({ count: count() }).from(paintingTable).get()!.count
  }
}

const isBlank = (painting: OldPainting, list: string): boolean => {
  const { output, input } = filesOf(painting, list)
  return !readText(painting.prompt)?.trim() && output.length === 0 && input.length === 0
}

function transformPainting(
  painting: OldPainting,
  { list, ...own }: { id: string; list: string; orderKey: string },
): NewPainting {
  const isCompatible = list.startsWith('openai_')
  const providerId = (isCompatible && readText(painting.providerId)) || PROVIDERS[list]!
  const [first] = readList(painting.files)
  const createdAt = (isRecord(first) && readTime(first.created_at)) || Date.now()
  return {
    row: {
      ...own,
      providerId,
      modelId: toModelId(painting.model, providerId),
      prompt: readText(painting.prompt) ?? '',
      createdAt,
      updatedAt: createdAt,
    },
    files: filesOf(painting, list),
  }
}

/** Most lists name the model alone, since they belong to one service. */
function toModelId(model: unknown, providerId: string): string | null {
  const id = readText(isRecord(model) ? model.id : model)?.trim()
  const known = legacyModelToUniqueId(model)
  if (known || !id) return known
  if (isUniqueModelId(id)) return id
  return isUsableModelId(id) && !providerId.includes('::') ? createUniqueModelId(providerId, id) : null
}

/** An input that only lay in the memory of the old window is gone. */
function filesOf({ files, imageFiles, imageFile }: OldPainting, list: string): NewPainting['files'] {
  const inputs = Array.isArray(imageFiles) || list === 'dmxapi_paintings' ? readList(imageFiles) : [imageFile]
  return { output: idsOf(readList(files)), input: idsOf(inputs) }
}

const idsOf = (files: readonly unknown[]): string[] =>
  files.flatMap((file) => (isRecord(file) ? (readText(file.id) ?? []) : []))

/** As for today's paintings: a picture that nothing else uses goes when its last painting is deleted. */
function letGoWithPaintings({ database }: MigrationContext): void {
  const db = database.getDb()
  const refs = db
    .select({ id: paintingFileRefTable.fileEntryId, uses: count() })
    .from(paintingFileRefTable)
    .groupBy(paintingFileRefTable.fileEntryId)
    .all()
  const allUses = new FileRefService(database).countByEntryIds(refs.map(({ id }) => id))
  const own = refs.filter(({ id, uses }) => allUses.get(id) === uses).map(({ id }) => id)
  db.update(fileEntryTable)
    .set({ cleanupPolicy: 'delete_when_unreferenced' })
    .where(isOneOf(fileEntryTable.id, own))
    .run()
}
