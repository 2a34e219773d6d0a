import { mainProcess } from '@renderer/services/testing'

import type { IpcEvents } from '@shared/ipc'
import { beforeEach, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import '@renderer/components/kit/testing'
import { formatErrorMessage } from '@renderer/services/errors'

import { determineTargetLanguage, localizeTranslateError, translateText, useTranslate } from '.'
import { detectLanguageByLetters } from './detectLanguage'

let streamId = ''
const aborted = vi.fn()
beforeEach(() => {
  aborted.mockClear()
  streamId = ''
  mainProcess.answer<{ streamId: string }>('translate.open', (input) => {
    streamId = input.streamId
    return input
  })
  mainProcess.answer('ai.stream.abort', aborted)
})

const say = (delta: string, topicId = streamId) =>
  mainProcess.emit('ai.stream.chunk', {
    topicId,
    chunk: { type: 'text-delta', id: '1', delta },
  } as IpcEvents['ai.stream.chunk'])
const end = (status: 'success' | 'paused') =>
  mainProcess.emit('ai.stream.done', { topicId: streamId, status } as IpcEvents['ai.stream.done'])
const opened = async (before = '') => vi.waitFor(() => expect(streamId).not.toBe(before))

it('gathers the pieces of its own stream', async () => {
  const responses: unknown[] = []
  const translation = translateText('Hello', 'de-de', (...response) => responses.push(response))
  await opened()
  say('Gu')
  say('ten ')
  await vi.waitFor(() => expect(responses).toHaveLength(1))
  say('other', 'topic')
  say('Tag \n')
  end('success')
  expect(await translation).toBe('Guten Tag')
  expect(responses).toEqual([
    ['Guten ', false],
    ['Guten Tag \n', false],
    ['Guten Tag', true],
  ])
})

it('does not take half a translation for a whole one, unless the caller has stopped it', async () => {
  const stopped = translateText('Hello', 'de-de')
  await opened()
  say('Gut')
  end('paused')
  await expect(stopped).rejects.toThrow('stopped before its end')

  const opening = streamId
  const cut = translateText('Hello', 'de-de')
  await opened(opening)
  say('Gut')
  const chunk = { type: 'data-cut', data: { reason: 'length' } } as const
  mainProcess.emit('ai.stream.chunk', { topicId: streamId, chunk } as IpcEvents['ai.stream.chunk'])
  end('success')
  await expect(cut).rejects.toThrow('length limit')

  const controller = new AbortController()
  const before = streamId
  const wanted = translateText('Hello', 'de-de', undefined, controller.signal)
  await opened(before)
  say('Gut')
  controller.abort()
  await vi.waitFor(() => expect(aborted).toHaveBeenCalledWith({ topicId: streamId }))
  end('paused')
  expect(await wanted).toBe('Gut')
})

it('says what was wrong as the service has said it', async () => {
  const translation = translateText('Hello', 'de-de')
  await opened()
  const error = { name: 'AI_APICallError', message: 'Insufficient balance', stack: null, kind: 'service' }
  mainProcess.emit('ai.stream.error', { topicId: streamId, error } as IpcEvents['ai.stream.error'])
  const failure = await translation.catch((reason: unknown) => reason)
  expect(failure).toMatchObject({ name: 'AI_APICallError', message: 'Insufficient balance' })
  expect(formatErrorMessage(failure)).toMatch('no credit left')
})

it('follows the newest translation alone', async () => {
  const onResponse = vi.fn()
  const { result, act } = await renderHook(() => useTranslate({ onResponse }))
  const before = streamId
  let first: Promise<unknown>
  await act(() => void (first = result.current.translate('One', 'de-de')))
  await opened(before)
  const firstId = streamId
  let second: Promise<unknown>
  await act(() => void (second = result.current.translate('Two', 'de-de')))
  await opened(firstId)
  say('Eins', firstId)
  say('Zwei')
  await vi.waitFor(() => expect(onResponse.mock.calls).toEqual([['Zwei', false]]))
  expect(result.current.isTranslating).toBe(true)
  end('success')
  expect(await second!).toBe('Zwei')
  mainProcess.emit('ai.stream.done', { topicId: firstId, status: 'paused' } as IpcEvents['ai.stream.done'])
  expect(await first!).toBeUndefined()
  await vi.waitFor(() => expect(result.current.isTranslating).toBe(false))
})

it('shows texts of the main process in the language of the window', () => {
  const error = new Error('Request failed: translate.error.not_configured')
  expect(localizeTranslateError(error)).toMatchObject({
    message: 'Choose a translation model in the settings first',
  })
  expect(localizeTranslateError(error)).toMatchObject({
    message: 'Choose a translation model in the settings first',
  })
})

it('tells languages by their letters, and where a text goes', async () => {
  expect(await detectLanguageByLetters('Dies ist ein längerer Text in einer Sprache, die man kennt.')).toBe(
    'de-de',
  )
  expect(await detectLanguageByLetters('Det här är en text på svenska som ingen har frågat efter.')).toBe(
    'unknown',
  )
  expect(await detectLanguageByLetters('請於星期三以前確認班表，謝謝。')).toBe('zh-tw')
  expect(await detectLanguageByLetters('请于星期三以前确认班表，谢谢。')).toBe('zh-cn')
  const figures = 'Pacient 62 ani, glicemie 7,8 mmol/L, creatinină 1,1 mg/dL. Metformin 2x500 mg/zi.'
  expect(await detectLanguageByLetters(figures, 0.04)).toBe('unknown')
  const [german, english, french] = ['de-de', 'en-us', 'fr-fr'].map((langCode) => ({ langCode }))
  expect(determineTargetLanguage(english!, german!, true, [german!, english!])).toMatchObject({
    language: german,
  })
  const [simplified, traditional] = [{ langCode: 'zh-cn' }, { langCode: 'zh-tw' }]
  expect(determineTargetLanguage(simplified, german!, true, [english!, traditional])).toMatchObject({
    language: english,
  })
  expect(determineTargetLanguage(simplified, german!, true, [traditional, simplified])).toMatchObject({
    language: traditional,
  })
  expect(determineTargetLanguage(french!, german!, true, [german!, english!])).toMatchObject({
    errorType: 'not_in_pair',
  })
  expect(determineTargetLanguage(german!, german!, false, [german!, english!])).toMatchObject({
    errorType: 'same_language',
  })
})
