import { BootConfigGenerator } from './generate-boot-config.ts'
import { SimpleMappingGenerator } from './generate-migration.ts'
import { PreferencesGenerator } from './generate-preferences.ts'

const STEPS = [
  ['preference schema', PreferencesGenerator],
  ['boot configuration schema', BootConfigGenerator],
  ['mappings of old settings', SimpleMappingGenerator],
] as const

/**
 * Everything that is made of the classification, one after the other.
 *
 *     node tools/data-classify/scripts/generate-all.ts && npm run format
 */
export function generateAll(): void {
  try {
    for (const [index, [name, Generator]] of STEPS.entries()) {
      console.log(`\nStep ${index + 1} of ${STEPS.length}: ${name}`)
      new Generator().generate()
    }
    console.log('\nAll written. Next: npm run format, npm run check, and the tests of main/data/migration.')
  } catch (error) {
    console.error('❌ 生成过程中发生错误:', (error as Error).message)
    process.exit(1)
  }
}

if (import.meta.main) generateAll()
