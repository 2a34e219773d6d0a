import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

import { expect, it, vi } from 'vitest'

import { application } from '../../core/application'
import { RegionService } from './regionService'

it('asks once for all callers, again behind another proxy, and guesses nothing', async () => {
  const answers: (object | undefined)[] = []
  const asked: (string | undefined)[] = []
  const server = createServer((request, response) => {
    asked.push(request.url)
    const body = answers.shift()
    response.writeHead(body ? 200 : 500).end(JSON.stringify(body))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const proxy = { appliedProxyKey: 'direct' }
  vi.spyOn(application, 'get').mockReturnValue(proxy as never)
  const region = new RegionService()
  expect(await region.getCountry()).toBeNull()
  expect(asked).toEqual([])

  vi.stubEnv('IPINFO_TOKEN', 'abc')
  vi.stubEnv('IPINFO_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}/lite/me`)
  answers.push(undefined, {}, { country_code: 'CN' }, { country_code: 'DE' })
  expect(await region.isInChina()).toBe(false)
  expect(await region.getCountry()).toBeNull()
  expect(await Promise.all([region.getCountry(), region.isInChina()])).toEqual(['CN', true])
  expect(await region.isInChina()).toBe(true)
  proxy.appliedProxyKey = 'other'
  expect(await region.getCountry()).toBe('DE')
  expect(asked).toEqual(Array(4).fill('/lite/me?token=abc'))
  server.close()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})
