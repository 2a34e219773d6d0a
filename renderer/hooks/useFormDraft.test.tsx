import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'

import { useFormDraft } from './useFormDraft'

const KEY = 'zentri.form.test'

function Form({ name = 'Stored' }) {
  const [values, setValues] = useFormDraft('test', { name, text: '' })
  const change = (text: string) => setValues({ ...values, text })
  return (
    <input aria-label={values.name} value={values.text} onChange={({ target }) => change(target.value)} />
  )
}

const untilClosed = () =>
  vi.waitFor(async () => {
    const { held = [] } = await navigator.locks.query()
    expect(held.map(({ name }) => name)).not.toContain(KEY)
  })

it('goes on from what was typed when the program broke off, and forgets what was dropped', async () => {
  const text = page.getByRole('textbox')
  let form = await render(<Form />)
  await text.fill('Half a sent')
  await vi.waitFor(() => expect(localStorage.getItem(KEY)).toContain('Half a sent'))

  // Another window has the same form.
  const other = await render(<Form name="Other" />)
  const others = page.getByRole('textbox', { name: 'Other' })
  await expect.element(others).toHaveValue('')
  await others.fill('Something else')
  await other.unmount()

  // The program breaks off, without any cleaning up.
  const left = localStorage.getItem(KEY)!
  await form.unmount()
  await untilClosed()
  localStorage.setItem(KEY, left)

  form = await render(<Form name="Stored anew" />)
  await expect.element(text).toHaveValue('Half a sent')
  await expect.element(text).toHaveAccessibleName('Stored anew')
  await form.unmount()
  await untilClosed()
  expect(localStorage.getItem(KEY)).toBeNull()
})
