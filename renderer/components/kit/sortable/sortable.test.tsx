import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'

import { ReorderableList, type ReorderableListProps, reorderVisibleSubset } from '..'
import { renderUi } from '../testing'

const letters = ['A', 'B', 'C', 'D', 'E']

it.each([
  [0, 2, 'BCDEA'],
  [2, 0, 'EABCD'],
  [1, 1, 'ABCDE'],
  [0, 9, 'ABCDE'],
])('moves within the view A C E from %d to %d', (fromIndex, toIndex, order) => {
  const reordered = reorderVisibleSubset({
    items: letters,
    visibleItems: ['A', 'C', 'E'],
    fromIndex,
    toIndex,
    getId: (letter) => letter,
  })
  expect(reordered.join('')).toBe(order)
  if (order === 'ABCDE') expect(reordered).toBe(letters)
})

function Letters({
  onPress,
  ...rest
}: { onPress?: (letter: string) => void } & Partial<ReorderableListProps<string>>) {
  const [items, setItems] = useState(letters)
  return (
    <>
      <ReorderableList
        items={items}
        getId={(letter) => letter}
        onReorder={setItems}
        renderItem={(letter, _index, { dragHandleProps: handle }) => (
          <div style={{ display: 'flex', height: 30, width: 160 }}>
            <button onClick={() => onPress?.(letter)}>{letter}</button>
            <span data-no-dnd="true">fixed {letter}</span>
            {handle && (
              <i ref={handle.ref} {...handle.attributes} {...handle.listeners} aria-label={`Move ${letter}`}>
                =
              </i>
            )}
          </div>
        )}
        {...rest}
      />
      <output>{items.join('')}</output>
    </>
  )
}
const order = page.getByRole('status').last()
const letter = (name: string) => page.getByRole('button', { name, exact: true })

/** Moves as a hand does, in steps. For 50 ms after a drop the page takes no click, so that none comes from the drop. */
async function drag(from: Locator, to: Locator) {
  await from.dropTo(to, { steps: 12 })
  await new Promise((resolve) => setTimeout(resolve, 50))
}

it('is put in order by the mouse, and leaves plain clicks to its items', async () => {
  const onPress = vi.fn()
  await renderUi(<Letters onPress={onPress} />)
  await letter('A').click()
  expect(onPress).toHaveBeenCalledExactlyOnceWith('A')
  await drag(letter('A'), letter('C'))
  await expect.element(order).toHaveTextContent('BCADE')
  expect(onPress).toHaveBeenCalledOnce()
  await drag(page.getByText('fixed B'), letter('E'))
  await expect.element(order).toHaveTextContent('BCADE')
})

it('drags only by the handle where there is one', async () => {
  await renderUi(<Letters dragHandle />)
  await drag(letter('A'), letter('C'))
  await expect.element(order).toHaveTextContent('ABCDE')
  await drag(page.getByRole('button', { name: 'Move A' }), letter('C'))
  await expect.element(order).toHaveTextContent('BCADE')
})

it('is put in order by the keyboard, while the keys of its buttons stay theirs', async () => {
  const onPress = vi.fn()
  await renderUi(<Letters onPress={onPress} />)
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  expect(onPress).toHaveBeenCalledExactlyOnceWith('A')
  const isSaid = (text: string) => expect.element(page.getByText(text, { exact: true })).toBeInTheDocument()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift} ')
  await isSaid('A is picked up')
  await userEvent.keyboard('{ArrowDown}')
  await isSaid('A is at B')
  await userEvent.keyboard(' ')
  await expect.element(order).toHaveTextContent('BACDE')
})

it('reports an order that could not be kept', async () => {
  const onReorderError = vi.fn()
  const failure = new Error('locked')
  await renderUi(<Letters onReorder={() => Promise.reject(failure)} onReorderError={onReorderError} />)
  await drag(letter('B'), letter('D'))
  await vi.waitFor(() => expect(onReorderError).toHaveBeenCalledExactlyOnceWith(failure))
  await expect.element(order).toHaveTextContent('ABCDE')
})
