import { useState } from 'react'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  DynamicVirtualList,
} from '.'
import { renderUi } from './testing'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const focus = (name: string) => (button(name).element() as HTMLElement).focus()

function Shelf() {
  const [books, setBooks] = useState(['Atlas', 'Bestiary', 'Cookbook'])
  const [renamed, setRenamed] = useState<string>()
  const [isReading, setIsReading] = useState(false)
  if (isReading) return <button onClick={() => setIsReading(false)}>Back</button>
  return (
    <>
      <button>Buy</button>
      {books.map((book) => (
        <div key={book}>
          {book === renamed ? (
            <input autoFocus onKeyDown={({ key }) => key === 'Enter' && setRenamed(undefined)} />
          ) : (
            <button onClick={() => setRenamed(book)}>Rename {book}</button>
          )}
          <button onClick={() => setIsReading(true)}>Read {book}</button>
          <DropdownMenu>
            <DropdownMenuTrigger>More of {book}</DropdownMenuTrigger>
            <DropdownMenuContent>
              <DropdownMenuItem onSelect={() => setBooks(books.filter((other) => other !== book))}>
                Burn
              </DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </div>
      ))}
    </>
  )
}

it('goes on beside a row that its menu has deleted', async () => {
  await renderUi(<Shelf />)
  focus('More of Bestiary')
  for (const next of ['More of Cookbook', 'More of Atlas', 'Buy']) {
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('menuitem')).toHaveFocus()
    await userEvent.keyboard('{Enter}')
    await expect.element(button(next)).toHaveFocus()
  }
})

it('goes on at what has taken the place of a field or of a panel, without pressing it', async () => {
  await renderUi(<Shelf />)
  focus('Rename Bestiary')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Rename Bestiary')).toHaveFocus()
  focus('Read Bestiary')
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Back')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Buy')).toHaveFocus()
})

it('leaves a long list where its reader has scrolled it', async () => {
  const rows = Array.from({ length: 1000 }, (_, index) => `Row ${index}`)
  await renderUi(
    <DynamicVirtualList size={200} list={rows} estimateSize={() => 20} aria-label="Rows">
      {(row) => <button>{row}</button>}
    </DynamicVirtualList>,
  )
  await userEvent.keyboard('{Tab}')
  const list = page.getByLabelText('Rows').element()
  for (const place of [300, 8000]) {
    list.scrollTop = place
    await expect.element(button(`Row ${place / 20}`)).toBeVisible()
    expect(list.scrollTop).toBe(place)
  }
})
