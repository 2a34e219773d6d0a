import { mainProcess } from '@renderer/services/testing'

import type { MessagePart } from '@shared/data/message'
import { beforeEach, describe, expect, it, vi } from 'vitest'

import { initI18n } from '@renderer/i18n'

import { fetchGenerate, fetchMessagesSummary, fetchNoteSummary } from './generate'
import { getCitationContent } from './messageText'
import { replacePromptVariables } from './promptVariables'

const asked = vi.fn((_input: { uniqueModelId: string; system: string; prompt: string }): unknown => ({
  text: '"A **title**."',
}))
mainProcess.answer('ai.text.generate', asked)
mainProcess.serve('GET', '/models/p::m', () => ({ id: 'p::m', name: 'Em' }))
await initI18n()

beforeEach(() => {
  asked.mockClear()
  mainProcess.setPreference('chat.default_model_id', 'p::m')
  mainProcess.setPreference('app.language', 'de-DE')
})

describe('the variables of a prompt', () => {
  it('are filled in wherever they stand, and only once', async () => {
    mainProcess.answer('app.get_info', () => ({ arch: 'x64' }))
    mainProcess.setPreference('app.user.name', '{{arch}} $& Ann')
    const year = String(new Date().getFullYear())
    expect(await replacePromptVariables('{{username}}, {{arch}}, {{language}}, {{model_name}}', 'Em')).toBe(
      '{{arch}} $& Ann, x64, de-DE, Em',
    )
    const dates = await replacePromptVariables('{{date}}|{{date}}|{{model_name}}|{{other}}')
    expect(dates.split('|')).toEqual([
      expect.stringContaining(year),
      expect.stringContaining(year),
      '{{model_name}}',
      '{{other}}',
    ])
  })

  it("write dates in the system's language, also where the browser's own is English", async () => {
    vi.spyOn(navigator, 'language', 'get').mockReturnValue('es-ES')
    const day = { weekday: 'short', year: 'numeric', month: 'numeric', day: 'numeric' } as const
    expect(await replacePromptVariables('{{date}}')).toBe(new Date().toLocaleDateString('es-ES', day))
  })

  it('say so when nobody knows', async () => {
    mainProcess.setPreference('app.user.name', '')
    mainProcess.answer('app.get_info', () => Promise.reject(new Error('no')))
    expect(await replacePromptVariables('{{username}} {{arch}}')).toBe(
      'Unknown Username Unknown Architecture',
    )
  })
})

describe('a title', () => {
  const say = (text: string): MessagePart => ({ type: 'text', text })
  const file = (filename: string, mediaType: string): MessagePart => ({
    type: 'file',
    url: 'data:,',
    filename,
    mediaType,
  })

  it('comes from the last five messages', async () => {
    const messages = ['1', '2', '3', '4', '5'].map((text) => ({ role: 'user' as const, parts: [say(text)] }))
    const last = [say('![a](b.png)6'), file('a.pdf', 'application/pdf'), file('b.png', 'image/png')]
    const result = await fetchMessagesSummary({ messages: [...messages, { role: 'assistant', parts: last }] })
    expect(result).toEqual({ text: 'A title' })
    const { system, prompt } = asked.mock.calls[0]![0]
    expect(system).toContain('de-DE')
    const said = JSON.parse(prompt) as unknown[]
    expect(said).toHaveLength(5)
    expect(said.at(-1)).toEqual({ role: 'assistant', mainText: '6', files: ['a.pdf'] })
  })

  it('may not be had, which is an answer and no failure', async () => {
    asked.mockReturnValueOnce({ text: ' ' })
    expect(await fetchMessagesSummary({ messages: [] })).toMatchObject({
      text: null,
      error: expect.any(String),
    })
    asked.mockImplementationOnce(() => Promise.reject(new Error('refused')))
    expect(await fetchMessagesSummary({ messages: [] })).toEqual({ text: null, error: 'refused' })
    mainProcess.setPreference('chat.default_model_id', null)
    expect(await fetchNoteSummary({ content: 'a' })).toBeNull()
    expect(asked).toHaveBeenCalledTimes(2)
  })
})

it('fails only for those who ask for it', async () => {
  const refuse = () => asked.mockImplementationOnce(() => Promise.reject(new Error('refused')))
  const question = { prompt: 'Translate', content: 'a' }
  refuse()
  expect(await fetchGenerate(question)).toBe('')
  refuse()
  await expect(fetchGenerate({ ...question, throwOnError: true })).rejects.toThrow('refused')
  mainProcess.setPreference('chat.default_model_id', null)
  expect(await fetchGenerate(question)).toBe('')
  await expect(fetchGenerate({ ...question, throwOnError: true })).rejects.toThrow('model')
})

it('lists the sources of a message', () => {
  const source = { category: 'citation', url: 'https://a.example' }
  const references = [{ ...source, number: 7, title: 'A' }, { category: 'memory', url: 'b' }, source]
  const parts: MessagePart[] = [{ type: 'text', text: '', providerMetadata: { zentri: { references } } }]
  expect(getCitationContent({ parts })).toBe(
    '[7] [A](https://a.example)\n\n[2] [https://a.example](https://a.example)',
  )
})
