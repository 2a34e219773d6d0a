import { expect, it } from 'vitest'

import { testDatabase } from '../testDatabase'
import { SeedRunner, type Seeder } from './SeedRunner'

it('runs each seeder once a version, and those for a fresh database never again', () => {
  const db = testDatabase()
  let ran: string[] = []
  const seeder = (name: string, version: string, more?: Partial<Seeder>): Seeder => ({
    name,
    version,
    description: name,
    run: () => ran.push(name),
    ...more,
  })
  const runAll = (...seeders: Seeder[]) => {
    ran = []
    // Each open has a runner of its own.
    new SeedRunner(db).runAll(seeders)
    return ran
  }
  const once = { executionPolicy: 'bootstrap-only' } as const
  const fail = () => {
    throw new Error('disk full')
  }

  expect(() => runAll(seeder('a', '1'), seeder('b', '1', once), seeder('c', '1', { run: fail }))).toThrow(
    'disk full',
  )
  expect(ran).toEqual(['a', 'b'])
  expect(runAll(seeder('a', '1'), seeder('b', '2', once), seeder('c', '1'))).toEqual(['b', 'c'])
  expect(runAll(seeder('a', '2'), seeder('b', '3', once), seeder('c', '1'))).toEqual(['a'])
  expect(runAll(seeder('a', '2'), seeder('b', '3', once), seeder('c', '1'))).toEqual([])
})
