import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'

import { useFormDraft } from './useFormDraft'

function Form() {
  const [values, setValues] = useFormDraft('test', { text: 'Stored' })
  return <input value={values.text} onChange={({ target }) => setValues({ text: target.value })} />
}

it('goes on from what was typed when the program broke off, and forgets what was dropped', async () => {
  const text = page.getByRole('textbox')
  let form = await render(<Form />)
  await text.fill('Half a sent')
  // The program breaks off, without any cleaning up.
  const left = localStorage.getItem('zentri.form.test')!
  await form.unmount()
  localStorage.setItem('zentri.form.test', left)

  form = await render(<Form />)
  await expect.element(text).toHaveValue('Half a sent')
  await form.unmount()
  await render(<Form />)
  await expect.element(text).toHaveValue('Stored')
})
