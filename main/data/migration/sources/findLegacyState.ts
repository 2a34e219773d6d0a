import path from 'node:path'

import { LEGACY_STATE, type LegacyWord } from '@shared/data/legacyNames'
import { FILE_PROCESSOR_IDS, WEB_SEARCH_PROVIDER_IDS } from '@shared/data/preference'
import { appLanguageOptions } from '@shared/data/preference/languages'
import { isRecord } from '@shared/utils/isRecord'

import { loggerService } from '../../../core/logger'

const logger = loggerService.withContext('Migration')

/**
 * Something of the old state by our own word for it. What only has a name there that nobody knows is recognised by what
 * it holds; an empty list looks like every other, and is as good as none.
 */
export function findLegacyState(state: unknown, word: LegacyWord): unknown {
  const place = LEGACY_STATE[word]
  if (place) return [place.slice, ...place.path.split('.')].reduce(memberOf, state)
  const looksRight = LOOKS[word]
  const found = looksRight && [...membersOf(state)].find(({ name, value }) => looksRight(value, name))
  logger.info(found ? `Found ${word} in "${found.path}"` : `Found no ${word}`)
  return found?.value
}

export function memberOf(value: unknown, member: string): unknown {
  if (typeof value !== 'object' || value === null || !Object.hasOwn(value, member)) return undefined
  return (value as Record<string, unknown>)[member]
}

interface Member {
  path: string
  name: string
  value: unknown
}

/** The slices, then what stands in them, then what stands in that. */
function* membersOf(state: unknown): Generator<Member> {
  let level: Member[] = [{ path: '', name: '', value: state }]
  for (let depth = 0; depth < 3; depth += 1) {
    level = level.flatMap(({ path, value }) =>
      isRecord(value)
        ? Object.entries(value).map(([name, inner]) => ({ path: `${path}${name}.`, name, value: inner }))
        : [],
    )
    yield* level
  }
}

// ---- what they hold -----------------------------------------------------------------------------------------------

type Look = (value: unknown, name: string) => boolean

/** A list with a record of which this is true. */
const listOf =
  (isOne: (record: Record<string, unknown>) => boolean): Look =>
  (value) =>
    Array.isArray(value) && value.some((record) => isRecord(record) && isOne(record))

const hasAny = (record: Record<string, unknown>, ...members: string[]): boolean =>
  members.some((member) => member in record)

const isModel: Look = (value) =>
  isRecord(value) &&
  typeof value.id === 'string' &&
  typeof value.provider === 'string' &&
  !('models' in value)

const isMiniApp = (record: Record<string, unknown>): boolean =>
  typeof record.url === 'string' && 'logo' in record && !hasAny(record, 'command', 'isActive')

/** These have the same records, so only a name can tell them apart. */
const miniApps =
  (isList: (name: string) => boolean): Look =>
  (value, name) =>
    listOf(isMiniApp)(value, name) && isList(name.toLowerCase())

const isPinned = (name: string): boolean => name.includes('pin')
const isHidden = (name: string): boolean => name.includes('disabled') || name.includes('hidden')

const LOOKS: Partial<Record<LegacyWord, Look>> = {
  providers: listOf((record) => 'apiHost' in record && Array.isArray(record.models)),
  providerSettings: (value) =>
    isRecord(value) && hasAny(value, 'vertexai', 'awsBedrock', 'lmstudio', 'gpustack'),
  pinnedModels: (value, name) =>
    isPinned(name) &&
    Array.isArray(value) &&
    value.some((one) => typeof one === 'string' || isModel(one, '')),
  defaultModel: (value, name) => name === 'defaultModel' && isModel(value, name),
  quickModel: (value, name) => name === 'quickModel' && isModel(value, name),
  translateModel: (value, name) => name === 'translateModel' && isModel(value, name),
  topicNamingModel: (value, name) => name === 'topicNamingModel' && isModel(value, name),
  mcpServers: listOf((record) => hasAny(record, 'command', 'baseUrl', 'registryUrl', 'disabledTools')),
  miniAppsShown: miniApps((name) => !isPinned(name) && !isHidden(name)),
  miniAppsHidden: miniApps(isHidden),
  miniAppsPinned: miniApps(isPinned),
  knowledgeBases: listOf((record) => Array.isArray(record.items) && 'model' in record),
  shortcuts: listOf((record) => typeof record.key === 'string' && Array.isArray(record.shortcut)),
  webSearch: (value, name) => name === 'defaultProvider' && isIn(WEB_SEARCH_PROVIDER_IDS, value),
  webSearchProviders: listOf((record) => isIn(WEB_SEARCH_PROVIDER_IDS, record.id) && !('models' in record)),
  webSearchCompression: (value) => isRecord(value) && 'method' in value && 'cutoffLimit' in value,
  documentServices: listOf(
    (record) => isIn(FILE_PROCESSOR_IDS, record.id) && !hasAny(record, 'config', 'models'),
  ),
  ocrServices: listOf((record) => isIn(FILE_PROCESSOR_IDS, record.id) && 'config' in record),
  openClaw: (value) => isRecord(value) && hasAny(value, 'selectedModelUniqId', 'gatewayPort'),
  noteMarks: (value) =>
    isRecord(value) &&
    Object.entries(value).some(([name, list]) => /star/i.test(name) && Array.isArray(list)),
  notesFolder: (value, name) =>
    /^notes?_?(?:path|folder|dir)/i.test(name) && typeof value === 'string' && path.isAbsolute(value),
  language: (value, name) => /^lang/i.test(name) && isIn(LANGUAGES, value),
  theme: (value, name) => /^theme/i.test(name) && isIn(['light', 'dark', 'system', 'auto'], value),
  zoom: (value, name) => /^zoom/i.test(name) && typeof value === 'number' && value >= 0.5 && value <= 2,
  avatar: (value, name) => /avatar/i.test(name) && typeof value === 'string' && value !== '',
}

const LANGUAGES = appLanguageOptions.map(({ value }) => value)

const isIn = (known: readonly string[], value: unknown): boolean =>
  typeof value === 'string' && known.includes(value)
