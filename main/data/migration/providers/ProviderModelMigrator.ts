import { isUsableModelId, type UniqueModelId } from '@shared/data/model'
import { CreateProviderSchema, ZENTRIAI_PROVIDER_ID } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSONOrText } from '@shared/utils/parseJson'
import { count } from 'drizzle-orm'
import { v4 } from 'uuid'

import { application } from '../../../core/application'
import { insertWithOrderKey } from '../../db/orderKeys'
import { providerLogoFileRefTable, userModelTable, userProviderTable } from '../../db/schema'
import { reconcileLogoSlotTx } from '../../file/logoSlot'
import { ModelService } from '../../model/ModelService'
import { PinService } from '../../pin/PinService'
import type { NewProviderRow } from '../../provider/ProviderService'
import { readList, readText } from '../legacyValues'
import { legacyChatModelToUniqueId } from '../messages/legacyModel'
import { storeEntityPicture } from '../pictures'
import { isPictureText } from '../storeFile'
import type { MigrationContext, Migrator } from '../types'
import { writeEach } from '../writeEach'
import { transformModel } from './legacyModels'
import { transformProvider } from './legacyProvider'

interface FoundProvider {
  row: NewProviderRow
  models: unknown[]
}

/**
 * Providers with their keys, their models, and which of these are pinned. Providers and models are counted together. The
 * managed service is none of them: the ordinary start brings it along.
 */
export class ProviderModelMigrator implements Migrator {
  readonly id = 'provider_model'
  private listed: unknown[] = []

  prepare({ old }: MigrationContext): number {
    this.listed = readList(old.find('providers')).filter(
      (provider) => !isRecord(provider) || provider['id'] !== ZENTRIAI_PROVIDER_ID,
    )
    return this.listed.reduce<number>((found, provider) => found + 1 + modelsOf(provider).length, 0)
  }

  async execute(context: MigrationContext): Promise<void> {
    const providers = this.readProviders(context)
    const written = new Set<FoundProvider>()
    await writeEach(context, providers, {
      nameOf: ({ row }) => row.name,
      write: (tx, provider) => {
        insertWithOrderKey(tx, userProviderTable, provider.row)
        written.add(provider)
      },
    })
    for (const [index, provider] of providers.entries()) {
      if (written.has(provider)) {
        writeModels(context, provider)
        await writeLogo(context, provider.row)
      } else for (const _ of provider.models) context.skip('refused', provider.row.name)
      await context.progress(index / providers.length)
    }
    pinModels(context)
  }

  validate({ database }: MigrationContext): number {
    const tables = [userProviderTable, userModelTable]
    return tables.reduce(
      (sum, table) => sum + database.getDb().select({ count: count() }).from(table).get()!.count,
      0,
    )
  }

  private readProviders(context: MigrationContext): FoundProvider[] {
    const settings = context.old.find('providerSettings')
    const found = new Map<string, FoundProvider>()
    for (const provider of this.listed) {
      if (!isRecord(provider)) {
        context.skip('damaged', '')
        continue
      }
      const { success, data: id } = CreateProviderSchema.shape.providerId.safeParse(provider['id'])
      const known = success ? found.get(id) : undefined
      if (known) {
        context.skip('duplicate', known.row.name)
        known.models.push(...modelsOf(provider))
        continue
      }
      const row = transformProvider(provider, isRecord(settings) ? settings : {}, success ? id : v4())
      found.set(row.providerId, { row, models: [...modelsOf(provider)] })
    }
    return [...found.values()]
  }
}

const modelsOf = (provider: unknown): unknown[] => (isRecord(provider) ? readList(provider['models']) : [])

function writeModels(context: MigrationContext, { row: { providerId }, models }: FoundProvider): void {
  const found = new Map<string, Record<string, unknown>>()
  for (const model of models) {
    const id = isRecord(model) ? readText(model['id']) : undefined
    if (!isRecord(model) || !id) context.skip('damaged', providerId)
    else if (!isUsableModelId(id)) context.skip('unusable_model', id)
    else if (found.has(id)) context.skip('duplicate', id)
    else found.set(id, model)
  }
  const service = new ModelService(context.database)
  const items = service.enrichCreateItems([...found.keys()].map((modelId) => ({ providerId, modelId })))
  service.create(
    items.map(({ dto: { modelId }, registryData }) => {
      const isKnown = registryData?.presetModel !== undefined
      return { dto: transformModel(found.get(modelId)!, { providerId, modelId, isKnown }), registryData }
    }),
  )
}

/** People could give a logo to services of their own; it lay among the settings, under a name with the id in it. */
async function writeLogo({ old, database }: MigrationContext, row: NewProviderRow): Promise<void> {
  const { providerId } = row
  if (row.presetProviderId === providerId) return
  const settings = Array.from(old.dexieSettings.keys()).filter((key) => key.includes(providerId))
  const logo = settings
    .map((key) => readText(old.dexieSettings.get(key)))
    .find((text) => text && isPictureText(text))
  if (!logo) return
  const store = { database, filesFolder: application.getPath('feature.files.data') }
  const fileId = await storeEntityPicture(logo, store, {
    name: 'logo',
    cleanupPolicy: 'delete_when_unreferenced',
  })
  if (!fileId) return
  database.withWriteTx((tx) =>
    reconcileLogoSlotTx(tx, providerLogoFileRefTable, providerId, { kind: 'file', fileId }),
  )
}

function pinModels({ old, database }: MigrationContext): void {
  const models = new ModelService(database)
  const pins = new PinService(database)
  for (const value of readList(old.find('pinnedModels'))) {
    const entityId = normalizePinnedModelId(value)
    if (entityId && models.existsByIdTx(database.getDb(), entityId))
      pins.pin({ entityType: 'model', entityId })
  }
}

/** Pinned models were written down as records, as texts of these, as today's ids and as "provider/model". */
function normalizePinnedModelId(value: unknown): UniqueModelId | null {
  const pinned = typeof value === 'string' ? parseJSONOrText(value.trim()) : value
  if (typeof pinned !== 'string') return legacyChatModelToUniqueId(pinned)
  const [, provider, id] = /^([^/]+)\/(.+)$/s.exec(pinned) ?? []
  return legacyChatModelToUniqueId(null, pinned) ?? legacyChatModelToUniqueId({ provider, id })
}
