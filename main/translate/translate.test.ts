import { expect, it, onTestFinished, vi } from 'vitest'

import type { MessagePart } from '@shared/data/message'
import { testApp } from '@tests/support/testApp'
import { testStreams } from '@tests/support/testStreams'

import { DataApiService } from '../data/api/DataApiService'
import { DbService } from '../data/db/DbService'
import { messageService } from '../data/message/MessageService'
import { PreferenceService } from '../data/PreferenceService'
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

it('chooses the first languages again in place of one that is deleted', async () => {
  const app = await testApp({ services: { DbService, PreferenceService, DataApiService } })
  onTestFinished(() => app.stop())
  const preferences = app.get('PreferenceService')
  translateLanguageService.create({ langCode: 'eo', value: 'Esperanto', emoji: '🟢' })
  await preferences.setMultiple({
    'feature.translate.page.source_language': 'de-de',
    'feature.translate.page.target_language': 'eo',
    'feature.translate.page.bidirectional_pair': ['de-de', 'eo'],
  })
  const request = { id: '1', method: 'DELETE', path: '/translate/languages/eo' } as const
  expect(await app.get('DataApiService').getApiServer().handleRequest(request)).toMatchObject({ status: 204 })
  expect(preferences.get('feature.translate.page.source_language')).toBe('de-de')
  expect(preferences.get('feature.translate.page.target_language')).toBe('en-us')
  expect(preferences.get('feature.translate.page.bidirectional_pair')).toEqual(['en-us', 'zh-cn'])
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
