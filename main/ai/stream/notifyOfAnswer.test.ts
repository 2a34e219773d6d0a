import { tool } from 'ai'
import { expect, it, onTestFinished, vi } from 'vitest'
import { z } from 'zod'

import { desktop } from '@runtime'

import { testStreams } from '@tests/support/testStreams'

import { topicService } from '../../data/topic/TopicService'
import { registry } from '../tools/ToolRegistry'
import { nullStreamListener } from './StreamListener'

it('tells on the desktop of an answer that the user awaits, or that awaits the user, while busy elsewhere', async () => {
  const { app, addModel, addTopic, server, manager, window, untilStatus } = await testStreams()
  const modelId = addModel()
  const notify = vi.spyOn(desktop, 'notify').mockResolvedValue(undefined as never)
  const ask = async (name: string) => {
    const topicId = addTopic(modelId)
    topicService.update(topicId, { name })
    await window.say(topicId, 'Hello')
    return topicId
  }

  window.window.focus()
  await untilStatus(await ask('In sight'), 'done')

  window.window.blur()
  const hasJoined = Promise.withResolvers<void>()
  server.next({ text: ['a', 'b'], hold: { after: 1, until: hasJoined.promise } })
  const ofAnother = await ask('From a chat program')
  manager.addListener(ofAnother, { ...nullStreamListener, id: 'channel:1' })
  hasJoined.resolve()
  await untilStatus(ofAnother, 'done')
  await untilStatus(await ask('Awaited'), 'done')
  server.next({ refuse: { status: 400 } })
  await untilStatus(await ask('Refused'), 'error')

  const execute = () => 'paid'
  registry.register({
    name: 'pay',
    namespace: 'test',
    description: 'Pays',
    defer: 'never',
    applies: () => true,
    tool: tool({ inputSchema: z.object({}), needsApproval: true, execute }),
  })
  onTestFinished(() => void registry.deregister('pay'))
  server.next({ toolCalls: [{ name: 'pay', input: {} }] })
  await untilStatus(await ask('Asks'), 'awaiting-approval')

  await app.get('PreferenceService').set('app.notification.assistant.enabled', false)
  await untilStatus(await ask('Not wanted'), 'done')

  expect(notify.mock.calls).toMatchObject([
    [{ title: 'Awaited', body: 'The answer is finished' }],
    [{ title: 'Refused', body: 'The answer has failed' }],
    [{ title: 'Asks', body: 'Your answer is needed before it can go on' }],
  ])
})
