import { writeFileSync } from 'node:fs'
import { join } from 'node:path'

import {
  calculateStats,
  type Classifications,
  DATA_DIR,
  loadClassification,
  loadInventory,
  traverseClassifications,
} from './lib/classificationUtils.ts'

interface Issue {
  type: 'missing_classification' | 'orphaned_classification' | 'naming_inconsistency' | 'duplicate_target'
  severity: 'error' | 'warning'
  key: string
  message: string
}

/** Retired: compares what a scan has found with what was decided, and writes a report. */
export class DataValidator {
  dataDir = DATA_DIR

  validate(): Issue[] {
    let inventory: ReturnType<typeof loadInventory>
    let classifications: Classifications
    try {
      inventory = loadInventory(this.dataDir)
      classifications = loadClassification(this.dataDir).classifications
    } catch (error) {
      console.error(`Failed to load data files: ${(error as Error).message}`)
      process.exit(1)
    }
    const issues = findIssues(inventoryKeys(inventory), classifications)
    const report = join(this.dataDir, '..', 'validation-report.md')
    writeFileSync(report, describe(issues, classifications))
    console.log(`Validation report saved: ${report}`)
    const errors = issues.filter(({ severity }) => severity === 'error').length
    if (issues.length === 0) console.log('Validation passed, no issues found')
    else console.log(`Found ${errors} errors, ${issues.length - errors} warnings`)
    if (errors > 0) process.exitCode = 1
    return issues
  }
}

const inventoryKeys = (inventory: ReturnType<typeof loadInventory>): Set<string> =>
  new Set(
    Object.entries(inventory).flatMap(([source, entries]) => {
      if (source === 'metadata') return []
      if (source !== 'redux') return Object.keys(entries).map((key) => `${source}.${key}`)
      return Object.entries(entries).flatMap(([slice, fields]) =>
        Object.keys(fields as object).flatMap((key) => (key === '_meta' ? [] : `redux.${slice}.${key}`)),
      )
    }),
  )

function findIssues(known: Set<string>, classifications: Classifications): Issue[] {
  const decided = new Set<string>()
  const [orphaned, naming, duplicates]: Issue[][] = [[], [], []]
  const holders = new Map<string, string>()
  traverseClassifications(classifications, (item, source, category, fullKey) => {
    if (item.status === 'classified-deleted') return
    const key = source === 'redux' ? `redux.${category}.${fullKey}` : `${source}.${fullKey}`
    const { targetKey, originalKey } = item
    decided.add(key)
    if (!known.has(key)) {
      const message = `Classified item "${key}" not found in current inventory`
      orphaned!.push({ type: 'orphaned_classification', severity: 'warning', key, message })
    }
    const isPreference = item.status === 'classified' && item.category === 'preferences'
    if (isPreference && targetKey && !targetKey.includes('.')) {
      const message = `Preference targetKey "${targetKey}" should use dot-separated hierarchy (e.g., "ui.theme")`
      naming!.push({ type: 'naming_inconsistency', severity: 'warning', key: originalKey, message })
    }
    const target = targetKey || item.targetTable
    const holder = target && holders.get(target)
    if (holder) {
      const message = `Target key "${target}" is used by both "${key}" and "${holder}"`
      duplicates!.push({ type: 'duplicate_target', severity: 'error', key, message })
    } else if (target) holders.set(target, key)
  })
  const missing = [...known]
    .filter((key) => !decided.has(key))
    .map((key): Issue => {
      const message = `Data item "${key}" is not classified`
      return { type: 'missing_classification', severity: 'warning', key, message }
    })
  return [...missing, ...orphaned!, ...naming!, ...duplicates!]
}

function describe(issues: readonly Issue[], classifications: Classifications): string {
  const list = (title: string, severity: Issue['severity']) => {
    const some = issues.filter((issue) => issue.severity === severity)
    const blocks = some.map(
      ({ type, key, message }) => `### ${type}\n\n- **Item**: \`${key}\`\n- **Issue**: ${message}\n`,
    )
    return some.length > 0 ? [`## ${title} (${some.length})\n`, ...blocks] : []
  }
  const { byStatus, byCategory, total } = calculateStats(classifications)
  const categories = Object.entries(byCategory).map(([name, count]) => `- **${name}**: ${count}`)
  return [
    '# Data Validation Report\n',
    `Generated: ${new Date().toISOString()}`,
    `Issues found: ${issues.length}\n`,
    ...(issues.length === 0 ? ['## Validation Passed\n', 'No consistency issues found.\n'] : []),
    ...list('Errors', 'error'),
    ...list('Warnings', 'warning'),
    '## Classification Statistics\n',
    '### By Status\n',
    `- **Pending**: ${byStatus['pending']}`,
    `- **Classified**: ${byStatus['classified']}`,
    `- **Deleted**: ${byStatus['classified-deleted']}\n`,
    ...(categories.length > 0 ? ['### By Category\n', ...categories, ''] : []),
    `### Total Items: ${total}\n`,
  ].join('\n')
}

if (import.meta.main) new DataValidator().validate()
