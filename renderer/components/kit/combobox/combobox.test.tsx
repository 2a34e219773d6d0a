import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { Combobox, type ComboboxProps } from '..'
import { renderUi } from '../testing'

const options = [
  { value: 'discord', label: 'Discord' },
  { value: 'slack', label: 'Slack' },
  { value: 'telegram', label: 'Telegram' },
  { value: 'wechat', label: 'WeChat', disabled: true },
]
const field = page.getByRole('combobox', { name: 'Channels' }).first()

function Several({
  initial = [],
  ...rest
}: { initial?: string[] } & Pick<ComboboxProps, 'disabled' | 'emptyText' | 'filterOption'>) {
  const [value, setValue] = useState(initial)
  return (
    <>
      <Combobox
        {...rest}
        aria-label="Channels"
        multiple
        options={options}
        value={value}
        onChange={setValue}
      />
      <output>{value.join()}</output>
    </>
  )
}

it('gathers values by keyboard, shows them in the order of the list and gives them back', async () => {
  await renderUi(<Several initial={['telegram', 'gone']} />)
  await userEvent.keyboard('{Tab}{ArrowDown}')
  const search = page.getByPlaceholder('Search')
  await expect.element(search).toHaveFocus()
  await userEvent.keyboard('disc{Enter}')
  await expect.element(page.getByRole('status')).toHaveTextContent('telegram,gone,discord')
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveFocus()
  await expect.element(field).toHaveTextContent('DiscordTelegram')

  await page.getByRole('button', { name: 'Clear: Telegram' }).click()
  await expect.element(page.getByRole('status')).toHaveTextContent('gone,discord')
  await expect.element(field).toHaveFocus()
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
})

it('is out of reach while disabled', async () => {
  await renderUi(<Several disabled initial={['slack']} />)
  await userEvent.keyboard('{Tab}')
  await expect.element(field).not.toHaveFocus()
  field.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
})

it('walks a short list without a search', async () => {
  const onChange = vi.fn()
  await renderUi(
    <Combobox aria-label="Channels" searchable={false} options={options} value="slack" onChange={onChange} />,
  )
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(page.getByRole('option', { name: 'Slack' })).toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{ArrowDown} ')
  expect(onChange).toHaveBeenCalledExactlyOnceWith('telegram')
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
})

function TypedInto({ onSubmit }: { onSubmit: () => void }) {
  const [value, setValue] = useState('slack')
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        onSubmit()
      }}
    >
      <Combobox
        aria-label="Channels"
        searchPlacement="trigger"
        options={options}
        value={value}
        onChange={setValue}
      />
    </form>
  )
}

it('is searched in the field itself, where Enter never submits what is around it', async () => {
  const onSubmit = vi.fn()
  await renderUi(<TypedInto onSubmit={onSubmit} />)
  await userEvent.keyboard('{Tab}{ArrowDown}')
  await expect.element(page.getByRole('listbox')).toBeVisible()
  await expect.element(field).toHaveValue('')
  await expect.element(field).toHaveAttribute('placeholder', 'Slack')

  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
  await expect.element(field).toHaveValue('Slack')

  await userEvent.keyboard('{ArrowDown}tele')
  // The Enter that ends the input method's own choice is not ours.
  const composing = { key: 'Enter', isComposing: true, bubbles: true, cancelable: true }
  field.element().dispatchEvent(new KeyboardEvent('keydown', composing))
  await expect.element(page.getByRole('listbox')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toHaveValue('Telegram')
  expect(onSubmit).not.toHaveBeenCalled()
})

it('picks nothing where only disabled options match', async () => {
  await renderUi(<TypedInto onSubmit={() => undefined} />)
  await userEvent.keyboard('{Tab}{ArrowDown}wechat{Enter}')
  await expect.element(page.getByRole('listbox')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('Slack')
})

it('asks the caller which options match', async () => {
  const filterOption = vi.fn((option: { value: string }, search: string) =>
    option.value.startsWith(search.trim()),
  )
  await renderUi(<Several filterOption={filterOption} emptyText="Nothing here" />)
  await field.click()
  await userEvent.keyboard(' s')
  expect(page.getByRole('option').all()).toHaveLength(1)
  await userEvent.keyboard('x')
  await expect.element(page.getByText('Nothing here')).toBeVisible()
})
