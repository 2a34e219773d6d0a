import { expect, it } from 'vitest'

import { PromptService } from '../../prompt/PromptService'
import { testMigration } from '../testMigration'
import { PromptMigrator } from './PromptMigrator'

const ID = '3f0f3c1e-5f5c-4f0e-9d53-0d8a6a1b7f11'

it('makes prompts of the quick phrases of all assistants and leaves out those without a text', async () => {
  const migration = testMigration()
  const { found, skipped } = await migration.run(new PromptMigrator(), {
    dexieExport: { phrases: [{ id: ID, title: 'For all', content: 'd' }] },
    reduxState: {
      assistants: {
        defaultAssistant: { regularPhrases: [{ id: ID, title: 'Last', content: 'c' }] },
        presets: [
          { regularPhrases: [{ id: 'old-1', title: ' ', content: 'First line\nmore', updatedAt: 2000 }] },
        ],
        assistants: [
          { regularPhrases: [{ id: ID, title: 'First', content: 'a'.repeat(200_000), createdAt: 1000 }] },
          { regularPhrases: [{ id: 'old-2', title: 'Empty', content: '' }, 7] },
          { regularPhrases: 'no list' },
          { name: 'without phrases' },
          null,
        ],
      },
    },
  })

  expect(found).toBe(7)
  expect(skipped).toEqual(['without_text: Empty', 'without_text: ', 'without_text: '])
  const prompts = new PromptService(migration.database).list()
  expect(prompts.map(({ title }) => title)).toEqual(['First', 'First line', 'Last', 'For all'])
  expect(prompts[0]).toMatchObject({
    id: ID,
    content: 'a'.repeat(200_000),
    createdAt: '1970-01-01T00:00:01.000Z',
  })
  expect(prompts[1]?.createdAt).toBe('1970-01-01T00:00:02.000Z')
})
