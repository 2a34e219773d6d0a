import { expect, it, vi } from 'vitest'

import type { MessagePart } from '@shared/data/message'
import { testStreams } from '@tests/support/testStreams'

import { messageService } from '../data/message/MessageService'
import { translateLanguageService } from '../data/translate/TranslateLanguageService'
import { fillPrompt } from './TranslateService'

it('translates by the chat model as long as no other is chosen, and keeps the result on its message', async () => {
  const { app, addModel, addTopic, server, window, readPath, untilStatus } = await testStreams()
  translateLanguageService.create({ langCode: 'de-de', value: 'German', emoji: '🇩🇪' })
  const topicId = addTopic()
  await window.say(topicId, 'Hello')
  await untilStatus(topicId, 'done')
  const { id: messageId } = readPath(topicId).at(-1)!
  const translate = (streamId: string, targetLangCode = 'de-de') =>
    window.ask('translate.open', { streamId, text: 'Costs $& today', targetLangCode, messageId })

  await expect(translate('translate:1')).rejects.toThrow('translate.error.not_configured')
  await app.get('PreferenceService').set('chat.default_model_id', addModel('gpt-5'))
  await expect(translate('topic')).rejects.toThrow('streamId must be prefixed')
  await expect(translate('translate:1', 'unknown')).rejects.toThrow('Invalid target language: unknown')

  for (const text of ['Guten Morgen', 'Guten Tag']) {
    server.next({ text })
    await translate(`translate:${text}`)
    await vi.waitFor(() => {
      const ends = window.payloadsOf('ai.stream.done').filter((end) => end.topicId === `translate:${text}`)
      expect(ends).toMatchObject([{ status: 'success' }])
    })
  }
  server.next({ text: 'Guten', finish: 'length' })
  await translate('translate:cut')
  await vi.waitFor(() =>
    expect(window.payloadsOf('ai.stream.done').at(-1)).toMatchObject({ topicId: 'translate:cut' }),
  )
  expect(JSON.stringify(server.requests.at(-1)!.call)).toContain('into German')
  expect(JSON.stringify(server.requests.at(-1)!.call)).toContain('Costs $& today')
  const { parts } = messageService.getById(messageId).data
  const translations = parts.filter(({ type }: MessagePart) => type === 'data-translation')
  expect(translations).toMatchObject([{ data: { content: 'Guten Tag', targetLanguage: 'de-de' } }])
})

it.each([
  ['Into {{target_language}}: {{text}}', 'Into German: {{target_language}} $1'],
  ['Into {{target_language}}', 'Into German\n\n{{target_language}} $1'],
])('asks with "%s"', (template, question) => {
  expect(fillPrompt(template, 'German', '{{target_language}} $1')).toBe(question)
})

it('takes its own prompt when the chosen one is blank', () => {
  expect(fillPrompt(' \n', 'German', 'Hello')).toContain('into German')
})
