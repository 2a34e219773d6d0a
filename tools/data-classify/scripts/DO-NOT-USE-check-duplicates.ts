import { type ClassificationItem, loadClassification } from './lib/classificationUtils.ts'

interface Preference {
  source: string
  category: string
  originalKey: string
  targetKey: string
  fullPath: string
}

/** Retired: the generators choose among duplicates themselves. Lists the keys that several old settings claim. */
export function checkDuplicatesAndChildren(dataDir?: string) {
  const { classifications } = loadClassification(dataDir)
  const allPrefs: Preference[] = []
  for (const source of ['electronStore', 'redux', 'localStorage']) {
    for (const [category, items] of Object.entries(classifications[source] ?? {})) {
      const walk = (list: readonly ClassificationItem[], prefix: string) => {
        for (const item of list) {
          const originalKey = prefix + item.originalKey
          const fullPath = `${source}/${category}/${originalKey}`
          if ('children' in item) {
            console.log(`Group: ${fullPath}`)
            walk(item.children ?? [], `${originalKey}.`)
          } else if (item.category === 'preferences' && item.status === 'classified' && item.targetKey) {
            allPrefs.push({ source, category, originalKey, targetKey: item.targetKey, fullPath })
          }
        }
      }
      walk(items, '')
    }
  }
  console.log(`${allPrefs.length} preferences`)
  const duplicates = [...Map.groupBy(allPrefs, (item) => item.targetKey)].filter(([, all]) => all.length > 1)
  console.log(duplicates.length > 0 ? 'Claimed more than once:' : '✓ No key is claimed twice')
  for (const [targetKey, all] of duplicates) {
    console.log(`\n${targetKey}:\n${all.map(({ fullPath }) => `  - ${fullPath}`).join('\n')}`)
  }
  return { allPrefs, duplicates }
}

if (import.meta.main) checkDuplicatesAndChildren()
