import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const ROOT = join(import.meta.dirname, '../../..')
const RULE = '='.repeat(50)

interface CheckResult {
  valid: boolean
  errors: string[]
  warnings: string[]
}

/** Retired: looks whether the generated files hold what they should. */
export class GenerationValidator {
  schemaFile = join(ROOT, 'shared/data/preference/preferenceSchemas.ts')
  mappingsFile = join(ROOT, 'main/data/migration/settings/PreferencesMappings.ts')

  validate(): { schema: CheckResult; mappings: CheckResult } {
    const results = {
      schema: check(this.schemaFile, checkSchema),
      mappings: check(this.mappingsFile, checkMappings),
    }
    console.log(`${RULE}\nValidation Summary\n${RULE}`)
    for (const [name, { valid, errors, warnings }] of Object.entries(results)) {
      console.log(`${name}: ${valid ? 'PASSED' : 'FAILED'}`)
      for (const error of errors) console.log(`  ERROR: ${error}`)
      for (const warning of warnings) console.log(`  WARNING: ${warning}`)
    }
    const all = Object.values(results)
    const isValid = all.every(({ valid }) => valid)
    const count = (kind: 'errors' | 'warnings') => all.reduce((sum, result) => sum + result[kind].length, 0)
    console.log(`${RULE}\nOverall: ${isValid ? 'PASSED' : 'FAILED'}`)
    console.log(`Errors: ${count('errors')}, Warnings: ${count('warnings')}`)
    console.log(isValid ? 'The generated code can be used.' : 'Mend the errors and generate anew.')
    if (!isValid) process.exitCode = 1
    return results
  }
}

type Check = (text: string, result: CheckResult) => void

function check(file: string, look: Check): CheckResult {
  const result: CheckResult = { valid: false, errors: [], warnings: [] }
  if (!existsSync(file)) {
    result.errors.push(`File not found: ${file}`)
    return result
  }
  try {
    look(readFileSync(file, 'utf8'), result)
  } catch (error) {
    result.errors.push(`Failed to read file: ${(error as Error).message}`)
  }
  result.valid = result.errors.length === 0
  return result
}

const checkSchema: Check = (text, { errors, warnings }) => {
  if (!text.includes('AUTO-GENERATED CONTENT START')) errors.push('Missing auto-generated content marker')
  if (!text.includes('interface PreferenceSchemas'))
    errors.push('Missing PreferenceSchemas interface definition')
  if (!text.includes('lint')) warnings.push('Missing lint directive')
  if (!text.includes('preferenceTypes')) warnings.push('Missing preferenceTypes import')
  const keys = text.match(/'[\w.]+'/g) ?? []
  console.log(`Preference keys: ${keys.length}`)
  if (keys.length === 0) warnings.push('Could not parse preference key count')
  else if (keys.length < 50) warnings.push(`Low preference key count: ${keys.length} (expected 100+)`)
  const declared = Array.from(text.matchAll(/^\s*'([^']+)':/gm), ([, key]) => key!)
  const odd = declared.filter((key) => !/^[a-z][a-z0-9_]*(\.[a-z][a-z0-9_]*)+$/.test(key))
  const some = odd.length > 5 ? '' : `: ${odd.slice(0, 3).join(', ')}...`
  if (odd.length > 0) warnings.push(`Found ${odd.length} keys not matching naming convention${some}`)
}

const checkMappings: Check = (text, { errors, warnings }) => {
  if (!text.includes('AUTO-GENERATED CONTENT')) warnings.push('Missing auto-generated content marker')
  for (const table of ['ELECTRON_STORE_MAPPINGS', 'REDUX_STORE_MAPPINGS']) {
    if (!text.includes(`export const ${table}`)) errors.push(`Missing ${table} export`)
  }
  if (!text.includes('readonly ')) warnings.push('The tables are not read-only')
  const count = text.match(/originalKey/g)?.length ?? 0
  console.log(`Mappings: ${count}`)
  if (count < 10) warnings.push(`Low mapping count: ${count} (expected 50+)`)
  if (!/\{ originalKey: '[^']+', targetKey: '[^']+' \}/.test(text)) {
    warnings.push('Could not find valid mapping structures')
  }
}

if (import.meta.main) new GenerationValidator().validate()
