import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderUi } from '../kit/testing'
import { RichEditor } from '.'

it('says that the text has changed, and writes it when it is asked', async () => {
  const onChange = vi.fn<(getMarkdown: () => string) => void>()
  await renderUi(<RichEditor initialText={'* one\n* two\n\nEnd\n'} onChange={onChange} />)
  await page.getByText('two').click()
  expect(onChange).not.toHaveBeenCalled()
  await userEvent.keyboard('{End}!')
  expect(onChange.mock.lastCall![0]()).toBe('* one\n* two!\n\nEnd\n')
})
