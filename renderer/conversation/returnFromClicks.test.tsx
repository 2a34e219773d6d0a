import { useState } from 'react'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'

import { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { ComposerSurface } from '@renderer/components/composer/surface/ComposerSurface'

import { useKeysAnywhere } from './useKeysAnywhere'

function Conversation() {
  const [editor] = useState(() => new ComposerEditor())
  useKeysAnywhere(editor, () => {})
  return (
    <div data-ui="chat.conversation-stage-center">
      <div tabIndex={-1} data-testid="messages">
        <span>Answer</span>
      </div>
      <div data-ui="chat.composer-core">
        <ComposerSurface editor={editor} placeholder="Composer" supportedExts={[]} onSendDraft={() => {}} />
      </div>
    </div>
  )
}

it('leads who writes with an input method back from an answer before the next word', async () => {
  await render(<Conversation />)
  const answer = page.getByText('Answer')
  const composer = page.getByRole('textbox', { name: 'Composer' })
  const messages = page.getByTestId('messages')
  await answer.click()
  await expect.element(messages).toHaveFocus()

  composer.element().dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }))
  await answer.click()
  await expect.element(composer).toHaveFocus()
  // Scrolls the answer.
  await userEvent.keyboard('{PageDown}')
  await expect.element(messages).toHaveFocus()
  await answer.click()
  await userEvent.keyboard('a b')
  await expect.element(composer).toHaveTextContent('a b')
  await answer.click()
  await userEvent.keyboard(' c')
  await expect.element(composer).toHaveTextContent('a b c')
  await answer.dblClick()
  expect(getSelection()!.toString().trim()).toBe('Answer')
})
