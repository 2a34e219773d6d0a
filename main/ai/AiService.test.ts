import { expect, it } from 'vitest'

import { testAi, textOf } from '@tests/support/testAi'

it('answers a turn in pieces, under the id of the message that it fills', async () => {
  const { addModel, answer, server } = await testAi()
  const model = addModel('gpt-4o')
  server.next('Good morning')
  const message = await answer(model, { messageId: 'answer-1' })
  expect(message).toMatchObject({ id: 'answer-1', role: 'assistant' })
  expect(textOf(message)).toBe('Good morning')
  expect(server.requests[0]!.headers['authorization']).toBe('Bearer key-of-the-test')
})
