import { mkdirSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'

import {
  chooseByPriority,
  DATA_DIR,
  type ExtractedItem,
  extractItems,
  loadClassification,
  type SourceKey,
} from './lib/classificationUtils.ts'
import { quote } from './lib/sourceText.ts'

const ROOT = join(import.meta.dirname, '../../..')

/**
 * Writes where the previous generation kept each setting: `PreferencesMappings.ts` and `BootConfigMappings.ts` of
 * main/data/migration/settings.
 *
 *     node tools/data-classify/scripts/generate-migration.ts && npm run format
 */
export class SimpleMappingGenerator {
  dataDir = DATA_DIR
  outputDir = join(ROOT, 'main/data/migration/settings')

  generate(): void {
    console.log('Generating the mappings of old settings …')
    const classification = loadClassification(this.dataDir)
    const files = [
      ['PreferencesMappings.ts', '', chooseByPriority(extractItems(classification, 'preferences'))],
      ['BootConfigMappings.ts', 'BOOT_CONFIG_', chooseByPriority(extractItems(classification, 'bootConfig'))],
    ] as const
    mkdirSync(this.outputDir, { recursive: true })
    for (const [name, prefix, items] of files) {
      writeFileSync(join(this.outputDir, name), emit(items, prefix))
      console.log(`${name}: ${items.length} settings`)
    }
  }
}

function emit(items: readonly ExtractedItem[], prefix: string): string {
  const of = (source: SourceKey) => items.filter((item) => item.source === source)
  const list = (entries: readonly ExtractedItem[]) =>
    `[${entries.map(({ originalKey, targetKey }) => `{ originalKey: ${quote(originalKey)}, targetKey: ${quote(targetKey)} }`).join(', ')}]`
  const slices = [...Map.groupBy(of('redux'), (item) => item.sourceCategory)]
  const table = (name: string, type: string, value: string) =>
    `export const ${prefix}${name}: ${type} = ${value}\n`
  return `/**
 * Where the previous generation kept each setting that is copied as it is.
 *
 * Generated from classification.json. To change it, change that file and run from the repository root:
 * node ${relative(ROOT, import.meta.filename)} && npm run format
 * === AUTO-GENERATED CONTENT START ===
 */

import type { SettingMapping } from './SettingMapping'

${table('ELECTRON_STORE_MAPPINGS', 'readonly SettingMapping[]', list(of('electronStore')))}
${table(
  'REDUX_STORE_MAPPINGS',
  'Readonly<Record<string, readonly SettingMapping[]>>',
  `{ ${slices.map(([slice, entries]) => `${quote(slice)}: ${list(entries)}`).join(', ')} }`,
)}
${table('DEXIE_SETTINGS_MAPPINGS', 'readonly SettingMapping[]', list(of('dexieSettings')))}
${table('LOCALSTORAGE_MAPPINGS', 'readonly SettingMapping[]', list(of('localStorage')))}
// === AUTO-GENERATED CONTENT END ===
`
}

if (import.meta.main) {
  try {
    new SimpleMappingGenerator().generate()
  } catch (error) {
    console.error('生成失败:', (error as Error).message)
    process.exit(1)
  }
}
