import { mainProcess } from '@renderer/services/testing'
import '@renderer/components/kit/testing'

import type { MessagePart } from '@shared/data/message'
import type { IpcEvents } from '@shared/ipc'
import { expect, it, vi } from 'vitest'

import type { MessageListItem } from '@renderer/components/message-list'
import { getCodeBlockId } from '@renderer/components/message/markdown/source/codeBlocks'

import { createContentActions } from './contentActions'
import { sessionMessages, topicMessages } from './editMessage'
import { messageTranslations } from './MessageTranslations'

it('keeps one translation, and code that was saved while it came', async () => {
  const contentActions = createContentActions(sessionMessages('s'))
  let parts: MessagePart[] = [{ type: 'text', text: 'See:\n\n~~~js\n  a\n~~~\nend' }]
  mainProcess.serve('GET', '/agent-sessions/s/messages/m', () => ({ data: { parts } }))
  mainProcess.serve('PATCH', '/agent-sessions/s/messages/m', ({ body }) => {
    parts = (body as { data: { parts: MessagePart[] } }).data.parts
  })
  const streams: string[] = []
  mainProcess.answer<{ streamId: string }>('translate.open', (input) => void streams.push(input.streamId))
  mainProcess.answer('ai.stream.abort', () => {})
  const say = (stream: number, delta: string) =>
    mainProcess.emit('ai.stream.chunk', {
      topicId: streams[stream],
      chunk: { type: 'text-delta', id: '1', delta },
    } as IpcEvents['ai.stream.chunk'])
  const end = (stream: number, status: 'success' | 'paused' = 'success') =>
    mainProcess.emit('ai.stream.done', { topicId: streams[stream], status } as IpcEvents['ai.stream.done'])
  const begin = (langCode: string) => {
    const before = streams.length
    const translated = contentActions.translateMessage('m', { langCode }, 'See:')
    return vi.waitFor(() => expect(streams.length).toBe(before + 1)).then(() => ({ translated }))
  }

  const first = await begin('de-de')
  say(0, 'Sieh')
  const shown = { m: { content: 'Sieh', targetLanguage: 'de-de' } }
  await vi.waitFor(() => expect(messageTranslations.getOverlay()).toEqual(shown))
  await contentActions.saveCodeBlock({
    msgBlockId: 'm-part-0',
    codeBlockId: getCodeBlockId(0, '  a'),
    newContent: '$& b',
  })
  const second = await begin('fr-fr')
  say(0, ' da')
  end(0, 'paused')
  say(1, 'Voyez :')
  end(1)
  await Promise.all([first.translated, second.translated])

  expect(parts).toEqual([
    { type: 'text', text: 'See:\n\n~~~js\n$& b\n~~~\nend' },
    { type: 'data-translation', data: { content: 'Voyez :', targetLanguage: 'fr-fr' } },
  ])
  expect(messageTranslations.getOverlay()).toEqual({})

  const third = await begin('de-de')
  contentActions.abortMessageTranslation('m')
  end(2, 'paused')
  await third.translated
  expect(parts).toHaveLength(1)
})

it('exports the messages of agents as well as those of chats', async () => {
  const documents: string[] = []
  mainProcess.answer<{ markdown: string }>(
    'export.word.from_markdown',
    ({ markdown }) => void documents.push(markdown),
  )
  const stores = { '/messages/m': topicMessages, '/agent-sessions/s/messages/m': sessionMessages('s') }
  for (const [path, store] of Object.entries(stores)) {
    mainProcess.serve('GET', path, () => ({ data: { parts: [{ type: 'text', text: path }] } }))
    await createContentActions(store).exportToWord({ id: 'm', role: 'assistant' } as MessageListItem)
  }
  expect(documents).toEqual(Object.keys(stores).map((path) => expect.stringContaining(path)))
})
