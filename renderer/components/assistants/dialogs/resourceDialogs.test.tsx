import { mainProcess } from '@renderer/services/testing'

import { type Assistant, DEFAULT_ASSISTANT_SETTINGS } from '@shared/data/assistant'
import type { DataRequest } from '@shared/data/api/transport'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'
import { PopupHost, ToastHost } from '@renderer/components/kit'
import { renderUi } from '@renderer/components/kit/testing'

import { openResourceEditDialog, ResourceEditDialogEventHost } from '.'

let assistant: Assistant
const patch = vi.fn<(request: DataRequest) => unknown>()
beforeEach(async () => {
  assistant = {
    id: 'a',
    name: 'Research',
    emoji: '🌿',
    description: '',
    prompt: '',
    modelId: null,
    groupId: null,
    knowledgeBaseIds: [],
    mcpServerIds: [],
    settings: DEFAULT_ASSISTANT_SETTINGS,
  } as unknown as Assistant
  patch.mockReset().mockImplementation(({ body }) => (assistant = { ...assistant, ...(body as Assistant) }))
  for (const path of ['/groups', '/models', '/providers']) mainProcess.serve('GET', path, () => [])
  mainProcess.serve('GET', '/assistants/a', () => assistant)
  mainProcess.serve('PATCH', '/assistants/a', patch)
  await renderUi(
    <CommandContextKeyProvider>
      <CommandProvider>
        <ResourceEditDialogEventHost />
        <PopupHost />
        <ToastHost />
      </CommandProvider>
    </CommandContextKeyProvider>,
  )
  openResourceEditDialog({ kind: 'assistant', id: 'a' })
})

const name = page.getByRole('textbox', { name: 'Name' })

it('keeps what was typed the moment before the dialog is closed', async () => {
  await name.fill('Letters')
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(patch).toHaveBeenCalledOnce())
  expect(patch.mock.lastCall![0].body).toEqual({ name: 'Letters' })
})

it('begins with what was stored last when it is opened again', async () => {
  await name.fill('Letters')
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(patch).toHaveBeenCalledOnce())
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  openResourceEditDialog({ kind: 'assistant', id: 'a' })
  await expect.element(name).toHaveValue('Letters')
})

it('tells once that a change was refused, keeps it in the dialog, and stores it with the next', async () => {
  const store = patch.getMockImplementation()!
  patch.mockImplementation(() => {
    throw new Error('locked')
  })
  await name.fill('Minutes')
  await expect.element(page.getByRole('dialog').getByRole('alert')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Keep editing' }).click()
  patch.mockImplementation(store)
  await page.getByRole('textbox', { name: 'Description' }).fill('For the council')
  await vi.waitFor(() => {
    expect(patch.mock.lastCall![0].body).toEqual({ name: 'Minutes', description: 'For the council' })
  })
  await expect.element(page.getByRole('dialog').getByRole('alert')).not.toBeInTheDocument()
})
