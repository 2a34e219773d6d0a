import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import {
  Button,
  CircularProgress,
  ConfirmActionPopup,
  CopyButton,
  CreateGroupDialog,
  DynamicIcon,
  EmptyState,
  ImageViewer,
  isIconName,
  PageSidePanel,
  PopupHost,
  SearchInput,
  ToastHost,
  typeInto,
} from '.'
import { renderUi, stopClock } from './testing'

it('copies, and says so in the way that was asked for', async () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await renderUi(
    <>
      <ToastHost />
      <CopyButton textToCopy="key" aria-label="Quietly" successFeedback="icon" />
      <CopyButton textToCopy="key" aria-label="Aloud" />
      <CopyButton textToCopy="key" aria-label="Never" onClick={(event) => event.preventDefault()} />
    </>,
  )
  stopClock() // What it says stays only for a moment.
  await page.getByRole('button', { name: 'Never' }).click()
  await page.getByRole('button', { name: 'Quietly' }).click()
  expect(write).toHaveBeenCalledExactlyOnceWith('key')
  await expect.poll(() => document.querySelector('.copy-icon.text-success')).not.toBeNull()
  expect(page.getByText('Copied').all()).toHaveLength(0)
  await page.getByRole('button', { name: 'Aloud' }).click()
  await expect.element(page.getByText('Copied')).toBeVisible()
  write.mockRejectedValue(new DOMException('denied', 'NotAllowedError'))
  await page.getByRole('button', { name: 'Quietly' }).click()
  await expect.element(page.getByText('Failed to copy')).toBeVisible()
})

it('keeps the keyboard on a button that was busy', async () => {
  const work = Promise.withResolvers<void>()
  function Check() {
    const [isBusy, setIsBusy] = useState(false)
    const run = () => {
      setIsBusy(true)
      void work.promise.then(() => setIsBusy(false))
    }
    return (
      <Button loading={isBusy} onClick={run}>
        Check
      </Button>
    )
  }
  await renderUi(<Check />)
  const button = page.getByRole('button', { name: 'Check' })
  button.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => document.activeElement).toBe(document.body)
  work.resolve()
  await expect.element(button).toHaveFocus()
})

it('runs a confirmed action once, and stays open when it fails', async () => {
  await renderUi(
    <>
      <ToastHost />
      <PopupHost />
    </>,
  )
  const action = vi.fn().mockRejectedValueOnce(new Error('The disk is full')).mockResolvedValue(undefined)
  const answer = ConfirmActionPopup.show({ title: 'Restore?', okText: 'Restore', action })
  const ok = page.getByRole('button', { name: 'Restore' })
  stopClock()
  await ok.click()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  await ok.dblClick()
  expect(await answer).toBe(true)
  expect(action).toHaveBeenCalledTimes(2)
})

it('has the browser type a short text, and only make room for a long one', async () => {
  const screen = await renderUi(<textarea />)
  const field = screen.getByRole('textbox').element() as HTMLTextAreaElement
  expect(typeInto(field, 'old\nwords')).toBe(true)
  expect(typeInto(field, 'new\n'.repeat(1000))).toBe(false)
  expect(field.value).toBe('')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(field.value).toBe('old\nwords')
})

it('asks for the name of a group until there is one', async () => {
  const onCreate = vi.fn().mockRejectedValue(new Error('There is one already'))
  await renderUi(
    <CreateGroupDialog
      open
      onOpenChange={vi.fn()}
      title="New group"
      submitLabel="Add"
      nameRequiredMessage="Name it"
      errorMessage="Not created"
      onCreate={onCreate}
    />,
  )
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard('  {Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Name it')
  expect(onCreate).not.toHaveBeenCalled()
  await userEvent.keyboard('Work{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not created: There is one already')
})

it('steps through images in full size', async () => {
  const images = ['red', 'green', 'blue'].map(
    (color) =>
      `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="80" height="60"><path fill="${color}" d="M0 0h80v60H0z"/></svg>`)}`,
  )
  const items = images.map((src, index) => ({ id: `${index}:${src}`, src }))
  await renderUi(<ImageViewer src={images[1]!} alt="Plan" preview={{ items }} />)
  await page.getByRole('button', { name: 'Plan' }).click()
  const dialog = page.getByRole('dialog', { name: 'Plan' })
  const shown = dialog.getByRole('img', { name: 'Plan' })
  await expect.element(shown).toHaveAttribute('src', images[1])
  await userEvent.keyboard('{ArrowRight}{ArrowRight}')
  await expect.element(shown).toHaveAttribute('src', images[2])
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
})

it('empties a search in a side panel by Escape before the panel closes', async () => {
  function Sources() {
    const [text, setText] = useState('tides')
    const [isOpen, setIsOpen] = useState(true)
    return (
      <PageSidePanel open={isOpen} onClose={() => setIsOpen(false)} title="Sources">
        <SearchInput value={text} placeholder="Search" onValueChange={setText} />
      </PageSidePanel>
    )
  }
  await renderUi(<Sources />)
  const field = page.getByRole('searchbox')
  await field.click()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

it('closes a side panel by Escape and by a press beside it', async () => {
  function Sources() {
    const [isOpen, setIsOpen] = useState(false)
    return (
      <>
        <button onClick={() => setIsOpen(true)}>Open</button>
        <PageSidePanel open={isOpen} onClose={() => setIsOpen(false)} title="Sources">
          Three pages
        </PageSidePanel>
      </>
    )
  }
  await renderUi(<Sources />)
  const opener = page.getByRole('button', { name: 'Open' })
  const panel = page.getByRole('dialog', { name: 'Sources' })
  const pressBeside = () =>
    userEvent.click(document.querySelector('[data-slot=dialog-overlay]')!, { position: { x: 5, y: 5 } })
  for (const close of [() => userEvent.keyboard('{Escape}'), pressBeside]) {
    await opener.click()
    await expect.element(panel).toBeVisible()
    await close()
    await expect.element(panel).not.toBeInTheDocument()
    await expect.element(opener).toHaveFocus()
  }
})

it('keeps progress between nothing and all', async () => {
  await renderUi([-5, 150].map((value) => <CircularProgress key={value} value={value} showLabel />))
  expect(
    page
      .getByRole('progressbar')
      .all()
      .map((ring) => ring.element().textContent),
  ).toEqual(['0', '100'])
})

it('offers only actions that do something', async () => {
  await renderUi(
    <EmptyState title="Nothing" actionLabel="Add" secondaryLabel="Import" onSecondary={vi.fn()} />,
  )
  expect(page.getByRole('button').all()).toHaveLength(1)
})

it('knows the icon set by name', async () => {
  expect(await Promise.all(['wand-sparkles', 'grid-3x3', 'constructor', ''].map(isIconName))).toEqual([
    true,
    true,
    false,
    false,
  ])
  await renderUi(
    <>
      <DynamicIcon name="house" data-testid="house" />
      <DynamicIcon name="no-such-icon" fallback={<span>?</span>} />
    </>,
  )
  await expect.element(page.getByTestId('house')).toBeVisible()
  await expect.element(page.getByText('?')).toBeVisible()
})
