import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import { testKnowledge } from '@tests/support/testKnowledge'

it('finds what was added, each kind by its words', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, folder, settle } = knowledge
  const file = path.join(folder, 'home/notes.txt')
  mkdirSync(path.join(folder, 'home/Docs/deep/.hidden'), { recursive: true })
  writeFileSync(file, 'The boiler is behind the blue door.')
  writeFileSync(path.join(folder, 'home/Docs/deep/水果.md'), '苹果是一种红色的水果，味道很甜。')
  writeFileSync(path.join(folder, 'home/Docs/deep/picture.png'), 'no text')
  await service.addItems(base.id, [
    { type: 'file', data: { source: file, path: file as never } },
    { type: 'note', data: { source: 'me', content: 'Remember the purple umbrella.' } },
    { type: 'directory', data: { source: path.join(folder, 'home/Docs') as never } },
  ])
  const items = await settle()
  expect(items.map(({ status, error }) => error ?? status)).toEqual(items.map(() => 'completed'))
  const find = async (query: string) =>
    (await service.search(base.id, query)).map(({ conceptId }) => conceptId)
  expect(await find('where is the boiler?')).toEqual(['notes.txt'])
  expect(await find('umbrella')).toEqual(['Remember the purple umbrella.md'])
  expect(await find('水果')).toEqual(['Docs/deep/水果.md'])
})
