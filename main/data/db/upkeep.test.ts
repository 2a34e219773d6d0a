import { expect, it, vi } from 'vitest'

import { testDatabase } from './testDatabase'
import { Upkeep } from './upkeep'

/** An upkeep of a real database whose log answers with a failing disk. */
function onFailingDisk() {
  const { $client } = testDatabase()
  const read = vi.fn(() => {
    throw new Error('disk I/O error')
  })
  const client = new Proxy($client, {
    get: (target, name) => {
      if (name !== 'prepare') return Reflect.get(target, name, target) as unknown
      return (source: string) => (source.includes('wal_checkpoint') ? { get: read } : target.prepare(source))
    },
  })
  return { upkeep: new Upkeep({ $client: client } as never), read }
}

it('survives a log that cannot be read, and looks again after the next write', async () => {
  const { upkeep, read } = onFailingDisk()
  for (const times of [1, 2]) {
    upkeep.noteWrite()
    await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(times))
  }
  await upkeep.end()
})

it('does nothing more once it has ended, though others still write', async () => {
  const { upkeep, read } = onFailingDisk()
  await upkeep.end()
  upkeep.noteWrite()
  await new Promise((resolve) => setTimeout(resolve, 250))
  expect(read).not.toHaveBeenCalled()
})
