import { expect, it } from 'vitest'

import type { ChannelAdapter } from './ChannelAdapter'
import { ChannelAdapterListener } from './ChannelAdapterListener'

it('leaves out the marks of sources, which only our own windows can follow', async () => {
  const said: string[] = []
  const reply = {
    update: (read: () => string) => said.push(read()),
    finish: (text: string) => said.push(text),
  }
  const adapter = { admits: () => true, openReply: () => reply } as unknown as ChannelAdapter
  const listener = new ChannelAdapterListener({ findAdapter: () => adapter, chatId: '1' })
  listener.onChunk({ type: 'text-start', id: 't' })
  for (const delta of ['Open till five [cite:3f2a', '-1][cite:7d-3]. Bring', ' a list[1].'])
    listener.onChunk({ type: 'text-delta', id: 't', delta })
  listener.onDone()
  await listener.delivered
  expect(said.at(-1)).toBe('Open till five. Bring a list[1].')
  expect(said.join()).not.toContain('cite')
})
