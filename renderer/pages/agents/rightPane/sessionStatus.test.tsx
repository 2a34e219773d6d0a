import '@renderer/services/testing'

import { STOPPED_CALL_ERROR } from '@shared/data/message'
import { expect, it } from 'vitest'

import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { buildSessionStatus, keepWhileTalking } from './sessionStatus'

const tool = (name: string, input: object, output?: unknown) => ({
  type: `tool-${name}`,
  toolCallId: `${name}${JSON.stringify(input)}`,
  state: output === undefined ? 'input-available' : 'output-available',
  input,
  output,
})
const event = (data: object) => ({ type: 'data-agent-task-event', data })
const answer = (status: string, ...parts: object[]) =>
  ({ id: 'a', role: 'assistant', metadata: { status }, parts }) as unknown as UiMessage

it('follows the list of tasks that an agent keeps', () => {
  const list = [
    tool('TaskCreate', { subject: 'Measure', activeForm: 'Measuring' }),
    tool('TaskCreate', { subject: 'Print' }, { task: { id: '2' } }),
    tool('TaskUpdate', { taskId: '1', status: 'completed' }),
    tool('TaskUpdate', { taskId: '9', status: 'running' }),
  ]
  const todosOf = (status: string) =>
    buildSessionStatus([answer(status, ...list)]).todos.map((todo) => `${todo.title}: ${todo.status}`)
  expect(todosOf('pending')).toEqual(['Measure: completed', 'Print: pending', '9: in_progress'])
  // Nobody works on it any more.
  expect(todosOf('success')).toEqual(['Measure: completed', 'Print: pending', '9: pending'])
})

it('shows a helper as at work only while somebody hears of it', () => {
  const started = event({ taskId: 't', title: 'Count', status: 'in_progress' })
  const statusOf = (status: string, late = {}) =>
    buildSessionStatus([answer(status, started)], late).runs.map((run) => run.status)
  expect(statusOf('pending')).toEqual(['in_progress'])
  expect(statusOf('success')).toEqual(['pending'])
  expect(statusOf('success', { t: { status: 'in_progress', isBackgrounded: true } })).toEqual(['in_progress'])
  expect(statusOf('success', { t: { status: 'completed' } })).toEqual(['completed'])
  const ended = event({ taskId: 't', title: 'Count', status: 'error' })
  expect(buildSessionStatus([answer('pending', ended, started)]).runs[0]!.status).toBe('error')
  const stopped = event({ taskId: 't', title: 'Count', status: 'error', error: STOPPED_CALL_ERROR })
  expect(buildSessionStatus([answer('paused', stopped)]).runs[0]!.status).toBe('stopped')
})

it('lists each file once, whatever was done to it', () => {
  const { files } = buildSessionStatus([
    answer(
      'success',
      tool('Write', { file_path: '/w/a.txt' }, 'File created successfully at: /w/a.txt'),
      tool('Edit', { file_path: '/w/a.txt' }, 'The file was updated'),
      tool('Edit', { file_path: '/w/refused.txt' }),
      tool('report_artifacts', {
        artifacts: [{ path: ' b.pdf ', description: 'The program' }, { path: ' ' }],
      }),
    ),
  ])
  expect(files).toEqual([
    { path: '/w/a.txt', change: 'file_new' },
    { path: 'b.pdf', description: 'The program' },
  ])
})

it('reads an answer anew when something was done, not with each word', () => {
  const keep = keepWhileTalking()
  const written = tool('Write', { file_path: 'a' })
  const first = keep([answer('pending', written)])
  expect(keep([answer('pending', written, { type: 'text', text: 'So' })])).toBe(first)
  const done = [answer('pending', { ...written, state: 'output-available' })]
  expect(keep(done)).toBe(done)
  expect(keep([answer('success', ...done[0]!.parts)])).not.toBe(done)
})
