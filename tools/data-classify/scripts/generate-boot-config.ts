import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'

import {
  chooseByPriority,
  DATA_DIR,
  extractItems,
  type Classification,
  type ExtractedItem,
} from './lib/classificationUtils.ts'
import { formatDefaultValue, quote } from './lib/sourceText.ts'

const ROOT = join(import.meta.dirname, '../../..')

interface ManualItem {
  targetKey: string
  source: string
  sourceCategory: string
  originalKey: string
  defaultValue: unknown
  validatorExpression: string
  docLines?: string[]
}

type BootConfigItem = ManualItem | ExtractedItem

const RELOCATION_FIELDS = 'taskId: z.uuid(), from: z.string(), to: z.string(), copy: z.boolean()'

/** Keys that no classified setting fills, or that need more than a simple type. */
const MANUAL_BOOT_CONFIG_ITEMS: ManualItem[] = [
  {
    targetKey: 'app.disable_hardware_acceleration',
    source: 'manual',
    sourceCategory: 'system',
    originalKey: 'hardwareAcceleration',
    defaultValue: false,
    validatorExpression: 'z.boolean()',
    docLines: ['The runtime takes it only before it starts.'],
  },
  {
    targetKey: 'app.user_data_path',
    source: 'homeConfig',
    sourceCategory: 'config.json',
    originalKey: 'appDataPath',
    defaultValue: {},
    validatorExpression: 'z.record(z.string(), z.string())',
    docLines: ['The data folder of each installation, by the normalised path of its executable.'],
  },
  {
    targetKey: 'temp.user_data_relocation',
    source: 'manual',
    sourceCategory: 'temp',
    originalKey: 'userDataRelocation',
    defaultValue: null,
    validatorExpression: `z.nullable(z.discriminatedUnion('status', [
      z.object({ status: z.literal('pending'), ${RELOCATION_FIELDS} }),
      z.object({ status: z.literal('failed'), ${RELOCATION_FIELDS}, error: z.string(), failedAt: z.string() }),
    ]))`,
    docLines: ['A move of the data folder that waits for the next start, or that failed there.'],
  },
]

/**
 * Writes shared/data/bootConfig/bootConfigSchemas.ts: the settings that are read before the database opens.
 *
 *     node tools/data-classify/scripts/generate-boot-config.ts && npm run format
 */
export class BootConfigGenerator {
  dataDir = DATA_DIR
  outputFile = join(ROOT, 'shared/data/bootConfig/bootConfigSchemas.ts')

  generate(): void {
    console.log('Generating the boot configuration schema …')
    const items = [...this.extractClassified(), ...MANUAL_BOOT_CONFIG_ITEMS].toSorted((a, b) =>
      a.targetKey.localeCompare(b.targetKey),
    )
    const repeated = items.find((item, i) => item.targetKey === items[i + 1]?.targetKey)
    if (repeated) throw new Error(`${repeated.targetKey} is both classified and a manual item`)
    console.log(`After deduplication + manual items: ${items.length} bootConfig items`)
    const text = emit(items)
    mkdirSync(dirname(this.outputFile), { recursive: true })
    writeFileSync(this.outputFile, text)
    console.log(`Written to: ${this.outputFile}`)
    const counts = ['electronStore', 'redux', 'localStorage', 'dexieSettings'].map(
      (source) => `${source} ${items.filter((item) => item.source === source).length}`,
    )
    console.log(`Summary: ${items.length} items (${counts.join(', ')})`)
  }

  private extractClassified(): ExtractedItem[] {
    const file = join(this.dataDir, 'classification.json')
    if (!existsSync(file)) throw new Error(`Classification file not found: ${file}`)
    const items = extractItems(JSON.parse(readFileSync(file, 'utf8')) as Classification, 'bootConfig')
    console.log(`Extracted ${items.length} bootConfig items`)
    return chooseByPriority(items, (key, candidates, selected) => {
      console.log(`Duplicate targetKey: ${key}, ${candidates.length} items`)
      for (const { fullPath } of candidates) console.log(`  ${fullPath}`)
      console.log(`Selected: ${selected.fullPath}`)
    })
  }
}

function validatorOf(item: BootConfigItem): string {
  if ('validatorExpression' in item) return item.validatorExpression
  // The default says nothing: an expression looks like a string there.
  if (['boolean', 'string', 'number'].includes(item.type)) return `z.${item.type}()`
  throw new Error(
    `${item.targetKey} has the type "${item.type}": give it a validatorExpression or a simple type (boolean, string or number)`,
  )
}

function emit(items: BootConfigItem[]): string {
  const members = items.map((item, i) => {
    const docLines = ('docLines' in item && item.docLines) || []
    const lines = docLines.length
      ? [...(i ? [''] : []), '  /**', ...docLines.map((line) => (line ? `   * ${line}` : '   *')), '   */']
      : []
    lines.push(`  // ${item.source}/${item.sourceCategory}/${item.originalKey}`)
    return [...lines, `  ${quote(item.targetKey)}: ${validatorOf(item)}`].join('\n')
  })
  const defaults = items.map((item) => `  ${quote(item.targetKey)}: ${formatDefaultValue(item.defaultValue)}`)
  return `/**
 * Auto-generated boot config schema
 *
 * Generated from classification.json and the manual list in the generator, which holds the keys that do not
 * fit the classification yet (such as those of configuration files).
 *
 * The schema is the single source of truth: the record type is derived from it, and the boot configuration
 * service checks the file and every value that is set against it. To change it, change the classification or
 * the manual list and run from the repository root:
 * node ${relative(ROOT, import.meta.filename)} && npm run format
 * === AUTO-GENERATED CONTENT START ===
 */

// The browser waits for this file, and the whole of zod takes longer to load.
import * as z from 'zod/mini'

export const bootConfigSchema = z.object({
${members.join(',\n')}
})

export type BootConfigSchema = z.infer<typeof bootConfigSchema>

export const DefaultBootConfig: BootConfigSchema = {
${defaults.join(',\n')}
}

// === AUTO-GENERATED CONTENT END ===
`
}

if (import.meta.main) {
  try {
    new BootConfigGenerator().generate()
  } catch (error) {
    console.error('Generation failed:', (error as Error).message)
    process.exit(1)
  }
}
