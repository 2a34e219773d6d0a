import { mainProcess } from '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import {
  defaultMessageRenderConfig,
  type MessageListActions,
  MessageListProvider,
  type MessageListState,
} from '@renderer/components/message-list'

import { ChatMarkdown } from '../../markdown/ChatMarkdown'
import { CodeStyleProvider } from '../CodeStyleProvider'

const view = (
  content: string,
  { status = 'success', ...actions }: MessageListActions & { status?: string } = {},
) => (
  <MessageListProvider
    value={{
      state: { topic: { id: 'topic' }, renderConfig: defaultMessageRenderConfig } as MessageListState,
      actions,
      meta: { selectionLayer: false },
    }}
  >
    <CodeStyleProvider>
      <ChatMarkdown block={{ id: 'part', status, content }} />
    </CodeStyleProvider>
  </MessageListProvider>
)
const buttons = () =>
  [...document.querySelectorAll('[role=toolbar][data-ui~="ui.code-toolbar"] button')].map((button) =>
    button.getAttribute('aria-label'),
  )
const press = (name: string) => page.getByRole('button', { name, exact: true }).click()

it('offers what suits the code, and hides the rarer tools until they are asked for', async () => {
  const drawing = '```svg\n<svg viewBox="0 0 9 9"><g/></svg>\n```'
  const screen = await renderUi(view(drawing))
  await vi.waitFor(() => expect(buttons()).toEqual(['More', 'Show code', 'Copy code', 'Download code']))
  await press('More')
  expect(buttons().slice(0, 3)).toEqual(['Copy picture', 'Split view', 'More'])
  await press('Split view')
  expect(buttons()).not.toContain('Show code')
  await press('Single view')
  await press('Show code')
  await vi.waitFor(() => expect(document.querySelector('.code-viewer')).not.toBeNull())
  expect(document.querySelector('.special-preview')).toBeNull()

  await screen.rerender(view('```js\n1\n```'))
  await vi.waitFor(() => expect(buttons()).toEqual(['More', 'Copy code', 'Download code']))
})

it('runs JavaScript apart from everything, when it is asked to', async () => {
  const added = vi.fn(() => 'data:text/html,')
  mainProcess.answer('guest.add', added)
  await renderUi(view('```js\nconsole.log("</script>")\n```'))
  await press('More')
  expect(added).not.toHaveBeenCalled()
  await press('Run')
  await vi.waitFor(() => expect(added).toHaveBeenCalledOnce())
  const [[{ html, hasNetwork }]] = added.mock.calls as unknown as [[{ html: string; hasNetwork?: boolean }]]
  expect(hasNetwork).toBeFalsy()
  expect(html.endsWith('console.log("<\\/script>")\n</script>')).toBe(true)
})

it('writes changed code back into the message, and keeps it wherever it is until then', async () => {
  const saveCodeBlock = vi.fn(async () => false)
  const message = view('```js\nfirst()\n```\n\n```js\nsecond()\n```', { saveCodeBlock })
  const away = await renderUi(message)
  await page.getByRole('button', { name: 'Edit' }).nth(1).click()
  const editor = page.getByRole('textbox')
  await expect.element(editor).toHaveFocus()
  await userEvent.keyboard('{Control>}{End}{/Control}// more')
  await away.unmount()

  await renderUi(message)
  await expect.element(editor).toHaveTextContent('second()// more')
  await press('Save')
  expect(saveCodeBlock).toHaveBeenCalledWith({
    msgBlockId: 'part',
    codeBlockId: expect.stringMatching(/^1-/),
    newContent: 'second()// more',
  })
  await expect.element(editor).toHaveTextContent('second()// more')
  saveCodeBlock.mockResolvedValue(true)
  await press('Save')
  await expect.element(editor).not.toBeInTheDocument()
  expect(Object.keys(localStorage).filter((key) => key.includes('codeDrafts'))).toEqual([])
})

it('draws a picture only when its code has come to an end', async () => {
  const start = 'See:\n\n```svg\n<svg viewBox="0 0 9 9"><g/></svg>'
  const screen = await renderUi(view(start, { status: 'streaming' }))
  await vi.waitFor(() => expect(document.querySelector('.code-viewer')).not.toBeNull())
  await screen.rerender(view(`${start}\n\`\`\`\n\nAnd so`, { status: 'streaming' }))
  await vi.waitFor(() => expect(document.querySelector('.special-preview')).not.toBeNull())
})

it('moves no button when the code has come to an end', async () => {
  const saveCodeBlock = vi.fn(async () => false)
  const start = '```js\nfirst()'
  const screen = await renderUi(view(start, { status: 'streaming', saveCodeBlock }))
  const edit = page.getByRole('button', { name: 'Edit' })
  await expect.element(edit).toBeDisabled()
  const before = buttons()
  await screen.rerender(view(`${start}\n\`\`\``, { saveCodeBlock }))
  await expect.element(edit).toBeEnabled()
  expect(buttons()).toEqual(before)
})
