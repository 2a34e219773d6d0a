import { mainProcess } from '@renderer/services/testing'

import { IpcError } from '@shared/ipc/IpcError'
import { Activity } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'

import { useIpcQuery } from './useIpcQuery'

const status = (model: string, percent: number) => ({ model, percent, status: 'downloading' }) as never

function Percent({ model }: { model: 'embedding' | 'ocr' }) {
  const { data, error, refetch } = useIpcQuery(
    'local_model.get_status',
    { model },
    {
      follow: 'local_model.download_progress',
      take: (known, news) => (news.model === model ? news : known),
    },
  )
  return <button onClick={() => void refetch()}>{error ? error.message : `${model} ${data?.percent}`}</button>
}

it('asks once for all who want to know, again when they come back, and takes news without asking', async () => {
  let percent = 1
  const asked = vi.fn(({ model }: { model: string }) => status(model, percent))
  mainProcess.answer('local_model.get_status', asked)
  const pair = (mode: 'visible' | 'hidden') => (
    <Activity mode={mode}>
      <Percent model="embedding" />
      <Percent model="embedding" />
    </Activity>
  )
  const screen = await render(pair('visible'))
  const shown = () => screen.container.textContent
  await vi.waitFor(() => expect(shown()).toBe('embedding 1embedding 1'))
  mainProcess.emit('local_model.download_progress', status('ocr', 7))
  mainProcess.emit('local_model.download_progress', status('embedding', 2))
  await vi.waitFor(() => expect(shown()).toBe('embedding 2embedding 2'))
  expect(asked).toHaveBeenCalledTimes(1)

  await screen.rerender(pair('hidden'))
  percent = 3
  mainProcess.emit('local_model.download_progress', status('embedding', 3))
  await screen.rerender(pair('visible'))
  await vi.waitFor(() => expect(shown()).toBe('embedding 3embedding 3'))
  expect(asked).toHaveBeenCalledTimes(2)
})

it('never shows an answer that is older than the news, nor that to another question', async () => {
  const answers: ((percent: number) => void)[] = []
  mainProcess.answer<{ model: string }>('local_model.get_status', async ({ model }) => {
    const { promise, resolve } = Promise.withResolvers<number>()
    answers.push(resolve)
    return status(model, await promise)
  })
  const screen = await render(<Percent model="ocr" />)
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  mainProcess.emit('local_model.download_progress', status('ocr', 50))
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!(51)
  await expect.element(page.getByText('ocr 51')).toBeVisible()
  answers[0]!(49)
  await screen.rerender(<Percent model="embedding" />)
  await vi.waitFor(() => expect(answers).toHaveLength(3))
  answers[2]!(4)
  await expect.element(page.getByText('embedding 4')).toBeVisible()
  await screen.rerender(<Percent model="ocr" />)
  expect(screen.container.textContent).toBe('ocr 51')
  await vi.waitFor(() => expect(answers).toHaveLength(4))
  answers[3]!(52)
  await expect.element(page.getByText('ocr 52')).toBeVisible()
})

it('says that a question has failed, until it is asked again', async () => {
  let isBroken = true
  mainProcess.answer('local_model.get_status', () => {
    if (isBroken) throw new IpcError('INTERNAL', 'Nobody knows')
    return status('ocr', 100)
  })
  await render(<Percent model="ocr" />)
  await expect.element(page.getByText('Nobody knows')).toBeVisible()
  isBroken = false
  await page.getByText('Nobody knows').click()
  await expect.element(page.getByText('ocr 100')).toBeVisible()
})
