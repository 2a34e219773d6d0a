import { expect, it } from 'vitest'

import { testApp } from '@tests/support/testApp'

import { BaseService, Injectable } from '.'

it('starts and restarts services on one profile', async () => {
  @Injectable('Counter')
  class Counter extends BaseService {
    starts = 0
    protected override onInit(): void {
      this.starts++
    }
  }
  await using app = await testApp({ services: { Counter } })
  expect(app.get('Counter').isReady).toBe(true)
  await app.restart()
  expect(app.get('Counter').starts).toBe(1)
})
