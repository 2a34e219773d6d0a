import { useState, useSyncExternalStore } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import {
  Button,
  createPopup,
  Dialog,
  DialogContent,
  DialogTitle,
  popup,
  type PopupComponentProps,
  PopupHost,
} from '..'
import { renderUi } from '../testing'

const ok = page.getByRole('button', { name: 'OK' })

it('answers false for every way out but OK, and true once for a double click', async () => {
  await renderUi(<PopupHost />)

  const escaped = popup.confirm({ title: 'Restart?' })
  await expect.element(page.getByRole('dialog', { name: 'Restart?' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect(escaped).resolves.toBe(false)

  const cancelled = popup.confirm({ title: 'Restart?' })
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect(cancelled).resolves.toBe(false)

  const settled: boolean[] = []
  void popup.confirm({ title: 'Restart?' }).then((answer) => settled.push(answer))
  await ok.dblClick()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(settled).toEqual([true])
})

it('confirms with Enter, but leaves what destroys to a deliberate press', async () => {
  await renderUi(<PopupHost />)
  const plain = popup.confirm({ title: 'Restart?' })
  await expect.element(ok).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect(plain).resolves.toBe(true)

  for (const care of [{ okButtonProps: { danger: true } }, { isUnasked: true }]) {
    const answer = popup.confirm({ title: 'Really?', ...care })
    await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
    await userEvent.keyboard('{Enter}')
    await expect(answer).resolves.toBe(false)
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  }
})

it('hides the place that the keyboard came from only when screen readers have said the question', async () => {
  await renderUi(
    <>
      <Button>Here</Button>
      <PopupHost />
    </>,
  )
  const here = page.getByRole('button', { name: 'Here' }).element()
  const isHidden = () => here.closest('[aria-hidden=true]') !== null
  const drawn = new Promise<boolean>((tell) => {
    document.addEventListener('focusin', () => requestAnimationFrame(() => tell(isHidden())), { once: true })
  })
  void popup.confirm({ title: 'Restart?' })
  expect(await drawn).toBe(false)
  await expect.poll(isHidden).toBe(true)
  await ok.click()
  await expect.poll(isHidden).toBe(false)
})

it('goes on only when what it asks for is there', async () => {
  await renderUi(<PopupHost />)
  let isWaiting = true
  const tell = new Set<() => void>()
  const follow = (listener: () => void) => {
    tell.add(listener)
    return () => tell.delete(listener)
  }
  const useIsWaiting = () => useSyncExternalStore(follow, () => isWaiting)
  const answer = popup.confirm({ title: 'Delete?', useIsWaiting })
  await expect.element(ok).toBeDisabled()
  isWaiting = false
  tell.forEach((listener) => listener())
  await ok.click()
  await expect(answer).resolves.toBe(true)
})

it('stays open beside a press when it must be answered, and shows messages with one button', async () => {
  await renderUi(<PopupHost />)
  const answer = popup.warning({ title: 'Disk full', maskClosable: false })
  await expect.element(page.getByRole('dialog')).toBeVisible()
  expect(page.getByRole('dialog').getByRole('button').all()).toHaveLength(1)
  await userEvent.click(document.querySelector('[data-slot=dialog-overlay]')!, { position: { x: 5, y: 5 } })
  await expect.element(page.getByRole('dialog')).toHaveAttribute('data-state', 'open')
  await ok.click()
  await expect(answer).resolves.toBe(true)
})

function AskName({ open, resolve, hint }: { hint: string } & PopupComponentProps<string>) {
  return (
    <Dialog open={open} onOpenChange={(next) => next || resolve('nobody')}>
      <DialogContent>
        <DialogTitle>{hint}</DialogTitle>
        <Button onClick={() => resolve('Ada')}>Take</Button>
      </DialogContent>
    </Dialog>
  )
}

it('opens one dialog a pair, whose result every caller gets', async () => {
  await renderUi(<PopupHost />)
  const askName = createPopup(AskName, { dismissResult: 'hidden' })
  const first = askName.show({ hint: 'First' })
  const second = askName.show({ hint: 'Second' })
  await page.getByRole('dialog', { name: 'First' }).getByRole('button', { name: 'Take' }).click()
  await expect(Promise.all([first, second])).resolves.toEqual(['Ada', 'Ada'])

  const third = askName.show({ hint: 'Third' })
  askName.hide()
  askName.hide()
  await expect(third).resolves.toBe('hidden')
})

it('answers at once where no host could show it', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  await expect(popup.error({ title: 'Unseen' })).resolves.toBe(false)
  await expect(createPopup(AskName).show({ hint: '' })).resolves.toBeUndefined()
  expect(warn).toHaveBeenCalledTimes(2)
  warn.mockRestore()
})

it('lies above whatever dialog is open when it is asked', async () => {
  await renderUi(
    <>
      <PopupHost />
      <Dialog open>
        <DialogContent layer={1001}>
          <DialogTitle>Search</DialogTitle>
          <Button onClick={() => void popup.confirm({ title: 'Leave?' })}>Leave</Button>
        </DialogContent>
      </Dialog>
    </>,
  )
  await page.getByRole('button', { name: 'Leave' }).click()
  await ok.click()
  await expect.element(page.getByRole('dialog', { name: 'Leave?' })).not.toBeInTheDocument()
})

function Shelf() {
  const [books, setBooks] = useState(['Atlas', 'Bestiary', 'Cookbook'])
  const remove = async (book: string) => {
    if (await popup.confirmDeletion({ title: 'Sure?' }))
      setBooks((all) => all.filter((each) => each !== book))
  }
  return books.map((book) => (
    <div key={book}>
      <button type="button">{book}</button>
      <Button onClick={() => void remove(book)}>Burn {book}</Button>
    </div>
  ))
}

it('goes on beside what was deleted, at the same button', async () => {
  await renderUi(
    <>
      <Shelf />
      <PopupHost />
    </>,
  )
  const burn = (book: string) => page.getByRole('button', { name: `Burn ${book}` })
  ;(burn('Bestiary').element() as HTMLElement).focus()
  for (const next of ['Cookbook', 'Atlas']) {
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
    await userEvent.keyboard('{Tab}{Enter}')
    await expect.element(burn(next)).toHaveFocus()
  }
})
