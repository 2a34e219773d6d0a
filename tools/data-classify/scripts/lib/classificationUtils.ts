import { copyFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * The decisions on every setting of the previous generation, and how the generators read them. A setting
 * whose value is an object can be a group: then its `children` are classified one by one.
 */

export const DATA_DIR = join(import.meta.dirname, '../../data')

export interface ClassificationItem {
  originalKey: string
  type: string
  /** A text that begins with "VALUE: " is an expression of the generated source. */
  defaultValue: unknown
  category: string
  status: string
  targetKey?: string
  targetTable?: string
  children?: ClassificationItem[]
}

export type Classifications = Record<string, Record<string, ClassificationItem[]>>

export interface Classification {
  metadata: Record<string, unknown>
  classifications: Classifications
}

export type SourceKey = 'electronStore' | 'redux' | 'localStorage' | 'dexieSettings'
const SOURCES: readonly SourceKey[] = ['electronStore', 'redux', 'localStorage', 'dexieSettings']

/** Which source wins when several claim one target key. */
export const SOURCE_PRIORITY: Record<SourceKey, number> = {
  redux: 4,
  dexieSettings: 3,
  localStorage: 2,
  electronStore: 1,
}

/** A setting as the generators use it; `originalKey` includes the keys of its groups. */
export interface ExtractedItem extends ClassificationItem {
  targetKey: string
  source: SourceKey
  sourceCategory: string
  fullPath: string
}

// ---- files --------------------------------------------------------------------------------------------

export function loadClassification(dataDir = DATA_DIR): Classification {
  return load(join(dataDir, 'classification.json'), 'Classification file not found')
}

export function loadInventory(dataDir = DATA_DIR): Record<string, Record<string, unknown>> {
  return load(join(dataDir, 'inventory.json'), 'Inventory file not found')
}

/** Keeps the previous content in a backup beside the file. */
export function saveClassification(classification: Classification, dataDir = DATA_DIR): void {
  const file = join(dataDir, 'classification.json')
  if (existsSync(file)) {
    const stamp = new Date().toISOString().replaceAll(/[:.]/g, '-')
    const backup = join(dataDir, `classification.backup.${stamp}.json`)
    copyFileSync(file, backup)
    console.log(`Backup created: ${backup}`)
  }
  writeFileSync(file, JSON.stringify(classification, null, 2))
  console.log(`Classification saved: ${file}`)
}

function load<T>(file: string, missing: string): T {
  if (!existsSync(file)) throw new Error(`${missing}: ${file}`)
  return JSON.parse(readFileSync(file, 'utf8')) as T
}

// ---- what the generators take -------------------------------------------------------------------------

/** The preferences, one item a target key, in the order in which the keys first appear. */
export function extractPreferencesData(
  classification: Classification,
): Record<SourceKey | 'all', ExtractedItem[]> {
  const all = chooseByPriority(extractItems(classification, 'preferences'))
  const of = (source: SourceKey) => all.filter((item) => item.source === source)
  return {
    electronStore: of('electronStore'),
    redux: of('redux'),
    localStorage: of('localStorage'),
    dexieSettings: of('dexieSettings'),
    all,
  }
}

/** Every classified setting that goes to `category`, duplicates included. */
export function extractItems(
  { classifications }: Classification,
  category: string,
  onGroup?: (fullPath: string) => void,
): ExtractedItem[] {
  const found: ExtractedItem[] = []
  const walk = (items: ClassificationItem[], source: SourceKey, sourceCategory: string, prefix: string) => {
    for (const item of items) {
      const originalKey = prefix + item.originalKey
      const fullPath = `${source}/${sourceCategory}/${originalKey}`
      if (Array.isArray(item.children)) {
        onGroup?.(fullPath)
        walk(item.children, source, sourceCategory, `${originalKey}.`)
      } else if (item.category === category && item.status === 'classified' && item.targetKey) {
        found.push({ ...item, targetKey: item.targetKey, source, sourceCategory, originalKey, fullPath })
      }
    }
  }
  for (const source of SOURCES) {
    for (const [sourceCategory, items] of Object.entries(classifications[source] ?? {})) {
      if (Array.isArray(items)) walk(items, source, sourceCategory, '')
    }
  }
  return found
}

export function chooseByPriority(
  items: ExtractedItem[],
  onDuplicate?: (targetKey: string, candidates: ExtractedItem[], selected: ExtractedItem) => void,
): ExtractedItem[] {
  return [...Map.groupBy(items, (item) => item.targetKey)].map(([targetKey, candidates]) => {
    const [selected] = candidates.toSorted((a, b) => SOURCE_PRIORITY[b.source] - SOURCE_PRIORITY[a.source])
    if (candidates.length > 1) onDuplicate?.(targetKey, candidates, selected!)
    return selected!
  })
}

// ---- the whole classification -------------------------------------------------------------------------

type Visitor = (item: ClassificationItem, source: string, category: string, fullKey: string) => void

/** Visits every item of every source, groups before their children. */
export function traverseClassifications(classifications: Classifications, visit: Visitor): void {
  const walk = (items: ClassificationItem[], source: string, category: string, prefix: string) => {
    for (const item of items) {
      const fullKey = prefix + item.originalKey
      visit(item, source, category, fullKey)
      if (Array.isArray(item.children)) walk(item.children, source, category, `${fullKey}.`)
    }
  }
  for (const [source, categories] of Object.entries(classifications)) {
    if (typeof categories !== 'object' || categories === null) continue
    for (const [category, items] of Object.entries(categories)) {
      if (Array.isArray(items)) walk(items, source, category, '')
    }
  }
}

/** Slices of the old window store may share field names, so there the slice is part of the key. */
export function getAllClassificationKeys(classifications: Classifications): string[] {
  const keys: string[] = []
  traverseClassifications(classifications, (_, source, category, fullKey) => {
    keys.push(source === 'redux' ? `redux.${category}.${fullKey}` : `${source}.${fullKey}`)
  })
  return keys
}

export function calculateStats(classifications: Classifications): {
  byStatus: Record<string, number>
  byCategory: Record<string, number>
  total: number
} {
  const byStatus: Record<string, number> = { pending: 0, classified: 0, 'classified-deleted': 0 }
  const byCategory: Record<string, number> = {}
  let total = 0
  traverseClassifications(classifications, ({ status, category }) => {
    total += 1
    if (status) byStatus[status] = (byStatus[status] ?? 0) + 1
    if (status === 'classified' && category) byCategory[category] = (byCategory[category] ?? 0) + 1
  })
  return { byStatus, byCategory, total }
}

// ---- types --------------------------------------------------------------------------------------------

/** Reduces a declared type to a simple name. A part decides too: a list of strings is a "string". */
export function normalizeType(type: string | null | undefined): string {
  if (!type || type === 'unknown') return 'unknown'
  const text = type.toLowerCase().trim()
  if (text.includes('|')) {
    const parts = text.split('|').map((part) => part.trim())
    return normalizeType(parts.find((part) => part !== 'null' && part !== 'undefined') ?? parts[0])
  }
  for (const simple of ['string', 'number', 'boolean']) if (text.includes(simple)) return simple
  if (text === 'array' || text.includes('[]')) return 'array'
  if (text.includes('object') || text.includes('record')) return 'object'
  if (text === 'null' || text === 'undefined') return text
  return text.includes('entitytable') || text === 'table' ? 'table' : 'unknown'
}

export function inferTypeFromValue(value: unknown): string {
  if (value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  const type = typeof value
  return ['undefined', 'boolean', 'number', 'string', 'object'].includes(type) ? type : 'unknown'
}
