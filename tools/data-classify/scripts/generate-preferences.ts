import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'

import {
  chooseByPriority,
  DATA_DIR,
  extractItems,
  type Classification,
  type ExtractedItem,
} from './lib/classificationUtils.ts'
import { EXPRESSION, formatDefaultValue, quote } from './lib/sourceText.ts'

const ROOT = join(import.meta.dirname, '../../..')

/** A key that no single old setting fills, or that replaces or removes a classified one. */
interface TargetKeyDefinition {
  targetKey: string
  type: string
  defaultValue: unknown
  status: string
  source?: string
}

type PreferenceItem = Omit<ExtractedItem, 'source' | 'category' | 'status'> & { source: string }

/**
 * Writes shared/data/preference/preferenceSchemas.ts: every preference with its type and default.
 *
 *     node tools/data-classify/scripts/generate-preferences.ts && npm run format
 */
export class PreferencesGenerator {
  dataDir = DATA_DIR
  outputFile = join(ROOT, 'shared/data/preference/preferenceSchemas.ts')

  generate(): void {
    console.log('Generating the preference schema …')
    const items = this.mergeDataSources(this.extractPreferences(), this.loadDefinitions())
    const text = this.emit(items)
    mkdirSync(dirname(this.outputFile), { recursive: true })
    writeFileSync(this.outputFile, text)
    console.log(`Done: ${items.length} keys (${countBySource(items)}) in ${this.outputFile}`)
    console.log(
      `For example: ${items
        .slice(0, 5)
        .map((item) => item.targetKey)
        .join(', ')}`,
    )
  }

  /** The value type of one key. Only a type that is missing or "unknown" is taken from the default. */
  mapType(declared: string | undefined, defaultValue: unknown): string {
    const isNullable = defaultValue == null || defaultValue === `${EXPRESSION}null`
    const orNull = (type: string) => (isNullable ? `${type} | null` : type)
    if (!declared || declared === 'unknown') return orNull(typeOfValue(defaultValue))
    if (declared === 'object') return orNull('Record<string, unknown>')
    if (declared !== 'array') return orNull(declared)
    const isFilled = Array.isArray(defaultValue) && defaultValue.length > 0
    return isFilled ? `${typeof defaultValue[0]}[]` : orNull('unknown[]')
  }

  private extractPreferences(): ExtractedItem[] {
    const file = join(this.dataDir, 'classification.json')
    if (!existsSync(file)) throw new Error(`分类文件不存在: ${file}`)
    const classification = JSON.parse(readFileSync(file, 'utf8')) as Classification
    const found = extractItems(classification, 'preferences', (group) => console.log(`Group ${group}`))
    console.log(`Found ${found.length} classified preferences`)
    const items = chooseByPriority(found, (key, candidates, selected) => {
      console.log(`${key} has ${candidates.length} candidates:`)
      for (const { fullPath } of candidates) console.log(`  ${fullPath}`)
      console.log(`  selected: ${selected.fullPath}`)
    })
    console.log(`${items.length} left without duplicates`)
    return items
  }

  private loadDefinitions(): TargetKeyDefinition[] {
    const file = join(this.dataDir, 'target-key-definitions.json')
    if (!existsSync(file)) {
      console.log('target-key-definitions.json 不存在，跳过')
      return []
    }
    const { definitions = [] } = JSON.parse(readFileSync(file, 'utf8')) as {
      definitions?: TargetKeyDefinition[]
    }
    console.log(`Read ${definitions.length} target key definitions`)
    return definitions
  }

  private mergeDataSources(extracted: ExtractedItem[], definitions: TargetKeyDefinition[]): PreferenceItem[] {
    const merged = new Map<string, PreferenceItem>(extracted.map((item) => [item.targetKey, item]))
    const counts = { 新增: 0, 覆盖: 0, 禁用: 0 }
    const report = (change: keyof typeof counts, key: string) => {
      counts[change] += 1
      console.log(`${change}: ${key}`)
    }
    for (const { targetKey, type, defaultValue, status, source = 'complex' } of definitions) {
      if (status === 'classified') {
        report(merged.has(targetKey) ? '覆盖' : '新增', targetKey)
        merged.set(targetKey, {
          targetKey,
          type,
          defaultValue,
          source: 'target-key-definitions',
          sourceCategory: source,
          originalKey: source,
          fullPath: `target-key-definitions/${targetKey}`,
        })
      } else if (status === 'pending' && merged.delete(targetKey)) {
        report('禁用', targetKey)
      }
    }
    if (Object.values(counts).some(Boolean)) {
      console.log(`Definitions: ${counts.新增} added, ${counts.覆盖} overridden, ${counts.禁用} disabled`)
    }
    return [...merged.values()]
  }

  private emit(items: PreferenceItem[]): string {
    const sorted = items.toSorted((a, b) => (a.targetKey < b.targetKey ? -1 : 1))
    const members = sorted.map(
      ({ targetKey, type, defaultValue, source, sourceCategory, originalKey }) =>
        `    // ${source}/${sourceCategory}/${originalKey}\n    ${quote(targetKey)}: ${this.mapType(type, defaultValue)}`,
    )
    const defaults = sorted.map(
      (item) => `    ${quote(item.targetKey)}: ${formatDefaultValue(item.defaultValue)}`,
    )
    return `/**
 * Auto-generated preferences configuration
 *
 * Generated from classification.json and target-key-definitions.json in tools/data-classify/data. To change
 * it, change those and run from the repository root:
 * node ${relative(ROOT, import.meta.filename)} && npm run format
 *
 * A key has at least two segments, separated by dots, of lower-case letters, digits and underscores, each
 * beginning with a letter: ^[a-z][a-z0-9_]*(\\.[a-z][a-z0-9_]*)+$
 * Valid: 'app.user.avatar', 'chat.multi_select_mode'. Invalid: 'userAvatar' (no dot), 'App.user' (upper case).
 * The test beside the generator enforces it (data-schema-key/valid-key).
 * === AUTO-GENERATED CONTENT START ===
 */

import { TRANSLATE_PROMPT } from '@shared/ai/prompts'

import * as PreferenceTypes from './preferenceTypes'

// Members stay in alphabetical order.

export interface PreferenceSchemas {
  'default': {
${members.join('\n')}
  }
}

// Keys stay ascending, case-sensitive and not in natural order.
export const DefaultPreferences: PreferenceSchemas = {
  'default': {
${defaults.join(',\n')}
  }
}


// === AUTO-GENERATED CONTENT END ===
`
  }
}

const SOURCES = ['electronStore', 'redux', 'localStorage', 'dexieSettings']
const countOf = (items: PreferenceItem[], source: string) =>
  items.filter((item) => item.source === source).length
const countBySource = (items: PreferenceItem[]) =>
  SOURCES.map((source) => `${source} ${countOf(items, source)}`).join(', ')

function typeOfValue(value: unknown): string {
  if (Array.isArray(value)) return 'unknown[]'
  if (value !== null && typeof value === 'object') return 'Record<string, unknown>'
  // An expression's value is not known here.
  if (value == null || (typeof value === 'string' && value.startsWith(EXPRESSION))) return 'unknown'
  return typeof value
}

if (import.meta.main) {
  try {
    new PreferencesGenerator().generate()
  } catch (error) {
    console.error('生成失败:', (error as Error).message)
    process.exit(1)
  }
}
