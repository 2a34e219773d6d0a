import { mainProcess } from '@renderer/services/testing'

import type { MessagePart } from '@shared/data/message'
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'

import '@renderer/components/kit/testing'
import {
  type MessageListActions,
  MessageListProvider,
  type MessageListState,
} from '@renderer/components/message-list'
import { CodeStyleProvider } from '@renderer/components/message/code/CodeStyleProvider'

import { useKeysAnywhere } from '@renderer/conversation/useKeysAnywhere'

import { ComposerCore } from '../ComposerCore'
import { ComposerEditor } from '../editor/ComposerEditor'
import { ComposerOverridesProvider } from '../overrides'
import { ComposerSurface } from '../surface/ComposerSurface'
import { ToolRequests } from './ToolRequests'

const asking = (approvalId: string, toolName: string, input: unknown) =>
  ({
    type: 'dynamic-tool',
    toolName,
    toolCallId: approvalId,
    state: 'approval-requested',
    approval: { id: approvalId },
    input,
  }) as MessagePart

interface Scene {
  live?: MessagePart[]
  history?: MessagePart[]
  respond: MessageListActions['respondToolApproval']
}

const conversation = ({ live = [], history = [], respond }: Scene) => {
  const streamingLayers = { historyPartsByMessageId: { old: history }, liveMessageIds: ['new'] }
  const state = { partsByMessageId: { old: history, new: live }, streamingLayers }
  const value = {
    state: state as unknown as MessageListState,
    actions: { respondToolApproval: respond },
    meta: { selectionLayer: false },
  }
  return (
    <CodeStyleProvider>
      <ComposerOverridesProvider>
        <MessageListProvider value={value}>
          <ToolRequests />
        </MessageListProvider>
        <ComposerCore fallback={<Writing />} />
      </ComposerOverridesProvider>
    </CodeStyleProvider>
  )
}

function Writing() {
  const [editor] = useState(() => new ComposerEditor())
  useKeysAnywhere(editor, () => {})
  return <ComposerSurface editor={editor} placeholder="Composer" supportedExts={[]} onSendDraft={() => {}} />
}

const composer = page.getByRole('textbox', { name: 'Composer' })

it('asks the newest question first, shows all that a tool would do, and gives the composer back', async () => {
  const respond = vi.fn().mockRejectedValueOnce(new Error('gone')).mockResolvedValue(undefined)
  const command = `ls # \u202ecba${'\n'.repeat(60)}rm -r /tmp/x${'\u2800'.repeat(5000)}; true`
  const older = asking('a1', 'mcp__files__delete', { path: '/tmp/x' })
  const scene = (live: MessagePart[]) => conversation({ history: [older], live, respond })
  const screen = await render(scene([]))
  const region = page.getByRole('region', { name: 'Permission needed' })
  await expect.element(region.getByText('files : delete')).toBeVisible()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Permission needed: files : delete: /tmp/x')
  await expect.element(region.getByText('/tmp/x')).toBeVisible()

  await screen.rerender(scene([asking('a2', 'Bash', { command, description: 'Tidy up', timeout: 7 })]))
  await expect.element(region.getByText('Run command')).toBeVisible()
  await expect.element(region.getByText('Tidy up')).toBeVisible()
  // What would turn the order of the letters round is shown and has no effect.
  expect(region.element().querySelector('[data-name="U+202E"]')).not.toBeNull()
  // Neither is anything out of sight behind empty lines and long blanks.
  const terminal = region.element().querySelector('[data-ui="chat.terminal"]')!
  expect(terminal.scrollHeight).toBe(terminal.clientHeight)

  await expect.element(region.getByText('timeout')).toBeVisible()

  await region.getByRole('button', { name: 'Allow' }).click()
  await expect.element(page.getByText('Run command')).toBeVisible()
  await region.getByRole('button', { name: 'Deny' }).click()
  await expect.element(composer).toBeVisible()
  expect(respond.mock.calls).toEqual([
    [{ match: { approvalId: 'a2', messageId: 'new' }, approved: true }],
    [
      {
        match: { approvalId: 'a2', messageId: 'new' },
        approved: false,
        reason: 'User denied tool execution',
      },
    ],
  ])
})

it('takes no click that was meant for what a question has covered', async () => {
  const respond = vi.fn(async () => {})
  // The first moment lasts until it has been tried.
  const style = document.head.appendChild(document.createElement('style'))
  style.textContent = '* { animation-duration: 1h !important }'
  await render(conversation({ live: [asking('a1', 'Bash', { command: 'ls' })], respond }))
  const allow = page.getByRole('button', { name: 'Allow' })
  await expect.element(allow).toBeVisible()
  await allow.click({ force: true })
  expect(respond).not.toHaveBeenCalled()
  style.remove()
  await allow.click()
  expect(respond).toHaveBeenCalledOnce()
})

it('takes a double click for one answer', async () => {
  const respond = vi.fn(async () => {})
  await render(conversation({ live: [asking('a1', 'Bash', { command: 'ls' })], respond }))
  await page.getByRole('button', { name: 'Allow' }).dblClick()
  await expect.element(composer).toBeVisible()
  expect(respond).toHaveBeenCalledOnce()
})

it('hands over the answers to several questions, and the caret back to who was writing', async () => {
  const respond = vi.fn(async () => {})
  const input = {
    questions: [
      { question: 'Which size?', header: 'Size', options: [{ label: 'A4' }, { label: 'A5' }] },
      {
        question: 'Which days?',
        header: 'Days',
        multiSelect: true,
        options: [{ label: 'Mon' }, { label: 'Tue' }, { label: 'Wed' }],
      },
    ],
  }
  const screen = await render(conversation({ respond }))
  await composer.click()
  await userEvent.keyboard('A draft{ArrowLeft}')
  await screen.rerender(conversation({ respond, live: [asking('q1', 'AskUserQuestion', input)] }))
  // Nobody is interrupted in the middle of a word.
  const call = page.getByRole('button', { name: 'Answer', exact: true })
  await expect.element(call).toBeVisible()
  await userEvent.keyboard('f')
  await call.click()
  await expect.element(page.getByRole('button', { name: 'A5' })).toBeVisible()
  await userEvent.keyboard('{Enter}{Tab}{Tab}{Enter}')
  await expect.element(page.getByRole('button', { name: 'Mon' })).toBeVisible()
  await userEvent.keyboard('{Tab}{Enter}{Tab}{Tab}{Enter}')
  await page.getByRole('textbox', { name: 'Other' }).fill('not at noon')
  await page.getByRole('button', { name: 'OK' }).click()
  expect(respond).toHaveBeenCalledWith({
    match: { approvalId: 'q1', messageId: 'new' },
    approved: true,
    updatedInput: expect.objectContaining({
      answers: { 'Which size?': 'A5', 'Which days?': 'Mon, Wed, not at noon' },
    }),
  })
  ;(document.activeElement as HTMLElement).blur()
  await screen.rerender(conversation({ respond }))
  await expect.element(composer).toHaveFocus()
  await userEvent.keyboard('!')
  await expect.element(composer).toHaveTextContent('A draff!t')
})

it('gives the composer back to whoever refuses, though nobody waits for the answer', async () => {
  const respond = vi.fn(() => Promise.reject(new Error('nobody waits')))
  await render(conversation({ respond, history: [asking('old', 'Bash', { command: 'ls' })] }))
  const region = page.getByRole('region', { name: 'Permission needed' })
  await region.getByRole('button', { name: 'Allow', exact: true }).click()
  await vi.waitFor(() => expect(respond).toHaveBeenCalledOnce())
  await region.getByRole('button', { name: 'Deny' }).click()
  await expect.element(composer).toBeVisible()
  await expect.element(region).not.toBeInTheDocument()
})

it('no longer asks for a tool of a server when the user says so', async () => {
  const server = {
    id: 's1',
    name: 'My files',
    isActive: true,
    disabledAutoApproveTools: ['read_file', 'move'],
  }
  mainProcess.serve('GET', '/mcp-servers', () => ({ items: [server] }))
  mainProcess.serve('PATCH', '/mcp-servers/s1', ({ body }) => Object.assign(server, body))
  const respond = vi.fn(async () => {})
  await render(conversation({ respond, live: [asking('a3', 'mcp__myFiles__readFile', {})] }))
  await page.getByRole('button', { name: 'Always allow this tool' }).click()
  expect(respond).toHaveBeenCalledWith({ match: { approvalId: 'a3', messageId: 'new' }, approved: true })
  await vi.waitFor(() => expect(server.disabledAutoApproveTools).toEqual(['move']))
})
