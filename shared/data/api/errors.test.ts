import { expect, it } from 'vitest'
import { z } from 'zod'

import {
  DataApiError,
  DataApiErrorFactory,
  getInvalidOperationReason,
  isSerializedDataApiError,
  toDataApiError,
} from './errors'

it('survives the way to a window', () => {
  const error = DataApiErrorFactory.invalidOperation(
    'delete model a/b',
    'model is in use as the default model',
  )
  const sent: unknown = structuredClone(error.toJSON())
  expect(isSerializedDataApiError(sent)).toBe(true)
  const received = toDataApiError(sent)
  expect(received).toBeInstanceOf(DataApiError)
  expect(received.toJSON()).toEqual(error.toJSON())
  expect(getInvalidOperationReason(received)).toBe('model is in use as the default model')
  expect(received).toMatchObject({ isRetryable: false, isClientError: true, isServerError: false })
})

it('keeps an error that already is one, whatever the context', () => {
  const error = DataApiErrorFactory.notFound('Topic', '7')
  expect(toDataApiError(error, 'GET /topics/7')).toBe(error)
})

it('gathers the messages of a failed check by field', () => {
  const schema = z
    .object({ items: z.array(z.object({ id: z.string('no text') })) })
    .refine(() => false, { error: 'all wrong', when: () => true })
  const { error } = schema.safeParse({ items: [{ id: 1 }] })
  expect(toDataApiError(error, 'POST /x')).toMatchObject({
    code: 'VALIDATION_ERROR',
    status: 422,
    message: 'Validation failed in POST /x',
    details: { fieldErrors: { 'items.0.id': ['no text'], _root: ['all wrong'] } },
  })
})

it.each([
  ['boom', 'Unknown error in here: boom'],
  [{ code: 'NOT_FOUND', message: 'x', status: '404' }, 'Unknown error in here: [object Object]'],
  [new Error('boom'), 'Internal error in here: boom'],
])('makes an internal error of %o', (thrown, message) => {
  expect(toDataApiError(thrown, 'here')).toMatchObject({
    code: 'INTERNAL_SERVER_ERROR',
    status: 500,
    message,
  })
})
