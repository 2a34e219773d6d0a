import {
  AssistantIdSchema,
  type AssistantSettings,
  AssistantSettingsSchema,
  DEFAULT_ASSISTANT_SETTINGS,
} from '@shared/data/assistant'
import { isRecord } from '@shared/utils/isRecord'
import { count } from 'drizzle-orm'
import { v4 } from 'uuid'

import { assistantDataService } from '../../assistant/AssistantDataService'
import { syncRelationsTx } from '../../assistant/assistantRows'
import { insertWithOrderKey } from '../../db/orderKeys'
import { assistantTable } from '../../db/schema'
import { groupService } from '../../group/GroupService'
import { modelService } from '../../model/ModelService'
import { keepValidFields } from '../keepValidFields'
import { readList, readText } from '../legacyValues'
import { legacyChatModelToUniqueId } from '../messages/legacyModel'
import type { MigrationSources } from '../sources/types'
import type { MigrationContext, Migrator } from '../types'
import { writeEach } from '../writeEach'

type LegacyRecord = Record<string, unknown>

/** Assistants, with the default one and the presets. Their knowledge bases are linked once these are there. */
export class AssistantMigrator implements Migrator {
  readonly id = 'assistant'
  private assistants: unknown[] = []

  prepare({ old }: MigrationContext): number {
    this.assistants = listOldAssistants(old)
    return this.assistants.length
  }

  async execute(context: MigrationContext): Promise<void> {
    const readable = this.assistants.filter(isRecord)
    for (const _ of this.assistants.slice(readable.length)) context.skip('damaged', '')
    const { ids, warn } = context
    await writeEach(context, readable, {
      nameOf: nameOf,
      write: (tx, assistant) => {
        const oldId = String(assistant['id'])
        const model = legacyChatModelToUniqueId(assistant['model'] ?? assistant['defaultModel'])
        const ownModelId = model && modelService.existsByIdTx(tx, model) ? model : undefined
        if (model && !ownModelId) warn('without_model', nameOf(assistant))
        const { name: groupName, discardedCount } = extractLegacyTag(assistant)
        if (discardedCount > 0) warn('lost_tags', nameOf(assistant))
        const isTaken = !AssistantIdSchema.safeParse(oldId).success || ids.get('assistant', oldId)
        const { id } = insertWithOrderKey(tx, assistantTable, {
          id: isTaken ? v4() : oldId,
          name: nameOf(assistant),
          prompt: readText(assistant['prompt']),
          emoji: typeof assistant['emoji'] === 'string' ? assistant['emoji'] : undefined,
          description: readText(assistant['description']),
          settings: readSettings(assistant),
          // The settings are there by now, with the model for everybody else.
          modelId: assistantDataService.resolveCreateModelId(tx, ownModelId),
          groupId: groupName && groupService.findOrCreateByNameTx(tx, 'assistant', groupName).id,
        })
        const mcpServerIds = readList(assistant['mcpServers']).flatMap(
          (server) => ids.get('mcpServer', isRecord(server) ? server['id'] : server) ?? [],
        )
        syncRelationsTx(tx, id, { mcpServerIds })
        if (!ids.get('assistant', oldId)) ids.set('assistant', oldId, id)
      },
    })
  }

  validate({ database }: MigrationContext): number {
    return database.getDb().select({ count: count() }).from(assistantTable).get()!.count
  }
}

/** With the default one and the presets, each once. */
export function listOldAssistants(old: MigrationSources): unknown[] {
  const assistants = [...readList(old.find('assistants'))]
  const defaultAssistant = old.find('defaultAssistant')
  for (const other of [
    ...(defaultAssistant ? [defaultAssistant] : []),
    ...readList(old.find('assistantPresets')),
  ]) {
    const id = isRecord(other) ? other['id'] : undefined
    const same = assistants.findIndex((known) => id !== undefined && isRecord(known) && known['id'] === id)
    if (same < 0) assistants.push(other)
    else assistants[same] = mergeOldAssistants(assistants[same] as LegacyRecord, other as LegacyRecord)
  }
  return assistants
}

const nameOf = ({ name }: LegacyRecord): string => readText(name) ?? 'Unnamed Assistant'

function readSettings({ settings, mcpMode, enableWebSearch }: LegacyRecord): AssistantSettings {
  const nearest = Object.entries({ mcpMode, enableWebSearch }).filter(([, value]) => value != null)
  const given = { ...(isRecord(settings) ? settings : {}), ...Object.fromEntries(nearest) }
  return { ...DEFAULT_ASSISTANT_SETTINGS, ...keepValidFields(AssistantSettingsSchema, given) }
}

/** Today an assistant is in one group at most. */
function extractLegacyTag({ tags }: LegacyRecord): { name: string | undefined; discardedCount: number } {
  const names = readList(tags).map((tag) => (typeof tag === 'string' ? tag.trim() : ''))
  const name = names.find(Boolean)
  return { name, discardedCount: names.length - (name ? 1 : 0) }
}

/** Two records of the same assistant: what the first leaves empty, the second may know. */
export function mergeOldAssistants(primary: LegacyRecord, secondary: LegacyRecord): LegacyRecord {
  const known = { ...secondary, ...presentOf(primary) }
  const settings = [secondary, primary].map(({ settings: given }) =>
    isRecord(given) ? presentOf(given) : {},
  )
  return { ...known, settings: Object.assign({}, ...settings) as LegacyRecord }
}

const presentOf = (record: LegacyRecord): LegacyRecord =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => !isEmpty(value)))

const isEmpty = (value: unknown): boolean =>
  value === undefined ||
  value === null ||
  value === '' ||
  (typeof value === 'object' && Object.keys(value).length === 0)
