import { existsSync, globSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

import {
  calculateStats,
  type Classification,
  type ClassificationItem,
  type Classifications,
  DATA_DIR,
  inferTypeFromValue,
  loadClassification,
  normalizeType,
  saveClassification,
} from './lib/classificationUtils.ts'

interface Found {
  file: string
  type: string
  defaultValue: unknown
  [more: string]: unknown
}
type Entries = Record<string, Found>

/** The slices of the old window store whose files are known: name → file below "src/renderer/store/" and declaration. */
const REDUX_STORE_MODULES: Record<string, { file: string; interface: string }> = {}

/**
 * Retired: scans a source tree of the previous generation for everything that it stored, and keeps the decisions that
 * were made on it.
 */
export class DataExtractor {
  readonly root: string
  dataDir = DATA_DIR
  modules = REDUX_STORE_MODULES

  constructor(root: string) {
    this.root = root
  }

  extract(): void {
    const inventory = {
      metadata: {
        generatedAt: new Date().toISOString(),
        version: '2.0.0',
        description: 'Zentri Studio data inventory',
      },
      redux: this.extractRedux(),
      electronStore: this.extractElectronStore(),
      localStorage: this.extractCalls(
        '*.ts',
        /localStorage\.(?:getItem\((['"`])([^'"`\s]+)\1\)|setItem\((['"`])([^'"`\s]+)\3,)/g,
        'string',
      ),
      dexieSettings: this.extractCalls(
        '*.{ts,tsx}',
        /db\.settings\.(?:get|put|add)\(\s*(?:\{\s*id:\s*)?(['"`])([^'"`]+)\1/g,
        'unknown',
      ),
      dexie: this.extractTables(),
    }
    const classification = this.mergeWithExisting(inventory, this.loadExisting())
    writeFileSync(join(this.dataDir, 'inventory.json'), JSON.stringify(inventory, null, 2))
    saveClassification(classification, this.dataDir)
    const count = (entries: object) => Object.keys(entries).length
    const { total, byStatus } = calculateStats(classification.classifications)
    console.log(`
=== Extraction complete ===
State store modules: ${count(inventory.redux)}
Configuration store keys: ${count(inventory.electronStore)}
Local storage keys: ${count(inventory.localStorage)}
Settings keys: ${count(inventory.dexieSettings)}
Database tables: ${count(inventory.dexie)}
Classified: ${byStatus['classified']} of ${total}, pending: ${byStatus['pending']}${byStatus['classified-deleted'] ? `, deleted: ${byStatus['classified-deleted']}` : ''}
===========================`)
  }

  private read(file: string, name = file): string | undefined {
    const path = join(this.root, file)
    if (existsSync(path)) return readFileSync(path, 'utf8')
    console.log(`  Warning: ${name} not found`)
    return undefined
  }

  // ---- the state store ------------------------------------------------------------------------------------

  private extractRedux(): Record<string, object> {
    const slices: Record<string, object> = {}
    for (const [name, module] of Object.entries(this.modules)) {
      const file = `src/renderer/store/${module.file}`
      const text = this.read(file)
      if (text === undefined) continue
      const declared = extractStateInterface(text, module.interface)
      const initial = extractInitialState(text)
      const fields = Object.keys(declared).length > 0 ? Object.keys(declared) : Object.keys(initial)
      const entries = fields
        .filter((field) => field !== '_meta')
        .map((field) => {
          const type = declared[field] ?? inferTypeFromValue(initial[field])
          return [field, { file, type, defaultValue: initial[field] ?? null }]
        })
      slices[name] = { _meta: { file, interface: module.interface }, ...Object.fromEntries(entries) }
    }
    return slices
  }

  // ---- the other stores -----------------------------------------------------------------------------------

  private extractElectronStore(): Entries {
    const file = 'src/main/services/ConfigManager.ts'
    const [, body = ''] = /enum ConfigKeys\s*\{([^}]*)\}/.exec(this.read(file, 'ConfigManager') ?? '') ?? []
    return Object.fromEntries(
      Array.from(body.matchAll(/(\w+)\s*=/g), ([, key]) => [
        key,
        { file, enum: `ConfigKeys.${key}`, type: 'unknown', defaultValue: null },
      ]),
    )
  }

  private extractCalls(files: string, call: RegExp, type: string): Entries {
    const found: Entries = {}
    for (const file of globSync(`src/**/${files}`, { cwd: this.root }).toSorted()) {
      for (const [, , first, , second] of readFileSync(join(this.root, file), 'utf8').matchAll(call)) {
        found[(first ?? second)!] ??= { file, type, defaultValue: null }
      }
    }
    return found
  }

  private extractTables(): Record<string, object> {
    const file = 'src/renderer/databases/index.ts'
    const text = this.read(file, 'databases/index') ?? ''
    const tables = Array.from(text.matchAll(/(\w+):\s*(EntityTable<[^>]+>)/g), ([, name, type]) => [
      name,
      { file, type, schema: null },
    ])
    return Object.fromEntries(tables) as Record<string, object>
  }

  // ---- the classification ---------------------------------------------------------------------------------

  private loadExisting(): Classifications {
    try {
      return loadClassification(this.dataDir).classifications
    } catch {
      return {} // The first scan.
    }
  }

  private mergeWithExisting(
    { redux, electronStore, localStorage, dexieSettings }: Record<string, object>,
    existing: Classifications,
  ): Classification {
    const itemsOf = (source: string, category: string, entries: object): ClassificationItem[] =>
      Object.entries(entries as Entries)
        .filter(([key]) => key !== '_meta')
        .map(
          ([originalKey, { type, defaultValue }]) =>
            findExisting(existing, source, category, originalKey) ?? {
              originalKey,
              type,
              defaultValue,
              category: '',
              status: 'pending',
            },
        )
    const flat = (source: string, entries: object) =>
      Object.fromEntries(
        Object.entries(entries).map(([key, entry]) => [
          key,
          itemsOf(source, key, { [key]: entry as object }),
        ]),
      )
    const classifications: Classifications = {
      electronStore: flat('electronStore', electronStore!),
      redux: Object.fromEntries(
        Object.entries(redux!).map(([slice, entries]) => [slice, itemsOf('redux', slice, entries as object)]),
      ),
      localStorage: flat('localStorage', localStorage!),
      dexieSettings: flat('dexieSettings', dexieSettings!),
    }
    const { total, byStatus } = calculateStats(classifications)
    const metadata = {
      version: '2.0.0',
      lastUpdated: new Date().toISOString(),
      totalItems: total,
      classified: byStatus['classified'],
      pending: byStatus['pending'],
      deleted: byStatus['classified-deleted'],
    }
    return { metadata, classifications }
  }
}

function findExisting(
  existing: Classifications,
  source: string,
  category: string,
  key: string,
): ClassificationItem | undefined {
  const items = existing[source]?.[category]
  if (!Array.isArray(items)) return undefined
  for (const item of items) {
    if (item.originalKey === key) return item
    const child = item.children?.find(({ originalKey }) => originalKey === key)
    if (child) return child
  }
  return undefined
}

/** The types of the fields that the declaration names. */
export function extractStateInterface(text: string, name: string): Record<string, string> {
  const [, body = ''] = new RegExp(`export interface ${name}\\s*\\{\\n([\\s\\S]*?)\\n\\}`).exec(text) ?? []
  return Object.fromEntries(
    body.split('\n').flatMap((line) => {
      const [, field, type] = /^\s*(\w+)\??:\s*([^;]+)/.exec(line) ?? []
      return field && type ? [[field, normalizeType(type.trim().replace(/[,;]$/, ''))]] : []
    }),
  )
}

export function extractInitialState(text: string): Record<string, unknown> {
  const [, body = ''] = /const initialState[^=]*=\s*\{\n([\s\S]*?)\n\}/.exec(text) ?? []
  const fields: Record<string, unknown> = {}
  let open: { field: string; value: string } | undefined
  for (const line of body.split('\n').map((each) => each.trim())) {
    if (!line || line.startsWith('//')) continue
    if (open) open.value += ` ${line}`
    else {
      const [, field, value] = /^(\w+):\s*(.+)$/.exec(line) ?? []
      if (field && value) open = { field, value }
    }
    if (!open || countOf(open.value, '{') !== countOf(open.value, '}')) continue
    fields[open.field] = parseValue(open.value.replace(/,$/, ''))
    open = undefined
  }
  return fields
}

const countOf = (text: string, sign: string) => text.split(sign).length - 1

/** A literal as its value; anything else as its text. */
export function parseValue(text: string): unknown {
  const value = text.trim()
  if (value === 'undefined') return undefined
  if (['true', 'false', 'null'].includes(value)) return JSON.parse(value) as unknown
  if (/^-?\d+$|^-?\d*\.\d+$/.test(value)) return Number(value)
  const [, , quoted] = /^(["'])(.*)\1$/s.exec(value) ?? []
  if (quoted !== undefined) return quoted
  if (!/^[[{]/.test(value)) return value
  try {
    return JSON.parse(value.replaceAll("'", '"')) as unknown
  } catch {
    return value // Not as plain as JSON.
  }
}
