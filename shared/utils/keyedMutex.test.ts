import { expect, it } from 'vitest'

import { delay } from './delay'
import { KeyedMutex } from './keyedMutex'

it('lets one at a time through for each key, in the order of arrival, also after a failure', async () => {
  const mutex = new KeyedMutex()
  const log: string[] = []
  const work = (key: string, name: string, fails = false): Promise<unknown> =>
    mutex
      .runExclusive(key, async () => {
        log.push(`${name} in`)
        await delay(1)
        log.push(`${name} out`)
        if (fails) throw new Error(name)
        return name
      })
      .catch((error: Error) => error.message)

  const results = await Promise.all([
    work('a', '1', true),
    work('a', '2'),
    work('b', 'other'),
    work('a', '3'),
  ])
  expect(results).toEqual(['1', '2', 'other', '3'])
  expect(log.filter((line) => !line.startsWith('other'))).toEqual([
    '1 in',
    '1 out',
    '2 in',
    '2 out',
    '3 in',
    '3 out',
  ])
  expect(log.indexOf('other in')).toBeLessThan(log.indexOf('1 out'))
})

it('is not confused by a second release', async () => {
  const mutex = new KeyedMutex()
  const release = await mutex.acquire('a')
  const second = mutex.acquire('a')
  release()
  const releaseSecond = await second
  release()
  let isThirdIn = false
  const third = mutex.acquire('a').then(() => (isThirdIn = true))
  await delay(1)
  expect(isThirdIn).toBe(false)
  releaseSecond()
  await third
})
