import { existsSync, mkdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import { application } from '@main/core/application'
import { testKnowledge } from '@tests/support/testKnowledge'

import { cleanupHandlers } from './cleanup'
import { type CleanupStep, resultFromSteps } from './targets'

const context = { senderId: null }
const ORPHAN = '0198c0de-0000-4000-8000-000000000001'
const LINKED = '0198c0de-0000-4000-8000-000000000002'

it('removes a knowledge base without a row, and neither links nor what others keep there', async () => {
  await using _app = await testKnowledge()
  const root = application.getPath('feature.knowledgebase.data')
  const outside = path.join(application.getPath('sys.documents'), 'mine')
  for (const folder of [path.join(root, ORPHAN), path.join(root, 'foreign'), outside]) {
    mkdirSync(folder, { recursive: true })
    writeFileSync(path.join(folder, 'index.sqlite'), 'x'.repeat(1000))
    utimesSync(folder, 0, 0)
  }
  symlinkSync(outside, path.join(root, LINKED))

  const groups = ['orphaned_data' as const]
  const { results } = await cleanupHandlers['app.cache_cleanup.inspect']({ groups }, context)
  expect(results).toEqual([
    { group: 'orphaned_data', size: { bytes: 1000, accuracy: 'exact', completeness: 'partial' } },
  ])
  await cleanupHandlers['app.cache_cleanup.run']({ groups }, context)
  expect(existsSync(path.join(root, ORPHAN))).toBe(false)
  for (const place of [path.join(root, 'foreign'), path.join(root, LINKED), outside]) {
    expect(existsSync(path.join(place, 'index.sqlite')), place).toBe(true)
  }
})

it.each<[CleanupStep[], string]>([
  [[], 'not_found'],
  [['failed', 'failed'], 'failed'],
  [['failed', 'skipped'], 'partial'],
  [['skipped', 'not_found'], 'partial'],
  [['skipped'], 'skipped'],
  [['not_found', 'cleared'], 'cleared'],
])('sums %j up as "%s"', (steps, status) => {
  expect(resultFromSteps('normal_cache', steps).status).toBe(status)
})
