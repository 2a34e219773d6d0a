import { Activity, useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import {
  Button,
  ConfirmDialog,
  Dialog,
  DialogContent,
  DialogPortalContainerProvider,
  OptionSelect,
  PortalContainerProvider,
  DialogTitle,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Popover,
  PopoverContent,
  PopoverTrigger,
  PopupHost,
  toast,
  ToastHost,
  UnsavedInput,
} from '..'
import { renderUi } from '../testing'

function Opener({ children, ...content }: React.ComponentProps<typeof DialogContent>) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button onClick={() => setOpen(true)}>Open</Button>
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent {...content}>
          <DialogTitle>Settings</DialogTitle>
          {children}
        </DialogContent>
      </Dialog>
    </>
  )
}

const open = page.getByRole('button', { name: 'Open' })
const panel = page.getByRole('dialog', { name: 'Settings' })
const pressBeside = () =>
  userEvent.click(document.querySelector('[data-slot=dialog-overlay]')!, { position: { x: 5, y: 5 } })

it('closes beside a press unless told otherwise, and gives the focus back', async () => {
  const screen = await renderUi(<Opener />)
  // Its second half lands beside the panel.
  await open.dblClick()
  await expect.element(panel).toHaveAttribute('data-state', 'open')
  await pressBeside()
  await expect.element(panel).not.toBeInTheDocument()
  await expect.element(open).toHaveFocus()

  await screen.rerender(<Opener closeOnOverlayClick={false} />)
  await open.click()
  await pressBeside()
  await expect.element(panel).toHaveAttribute('data-state', 'open')
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
})

it('gives the focus back from its own field, and to the list when the row is gone', async () => {
  function Rows() {
    const [rows, setRows] = useState(['one', 'two'])
    const [asked, setAsked] = useState<string>()
    return (
      <>
        <div role="listbox" aria-label="Rows" tabIndex={0}>
          {rows.map((row) => (
            <Button key={row} role="option" aria-selected={false} onClick={() => setAsked(row)}>
              {row}
            </Button>
          ))}
        </div>
        <Dialog open={asked !== undefined} onOpenChange={() => setAsked(undefined)}>
          <DialogContent>
            <DialogTitle>Rename</DialogTitle>
            <input autoFocus aria-label="Name" />
            <Button onClick={() => setRows(rows.filter((row) => row !== asked))}>Delete</Button>
          </DialogContent>
        </Dialog>
      </>
    )
  }
  await renderUi(<Rows />)
  const two = page.getByRole('option', { name: 'two' })
  await two.click()
  await expect.element(page.getByLabelText('Name')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(two).toHaveFocus()

  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'Delete' }).click()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('listbox')).toHaveFocus()
})

it('holds the menus that open inside, and works by keyboard alone', async () => {
  const onSelect = vi.fn()
  await renderUi(
    <Opener>
      <DropdownMenu>
        <DropdownMenuTrigger>More</DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem>Copy</DropdownMenuItem>
          <DropdownMenuItem onSelect={onSelect}>Import</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </Opener>,
  )
  open.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('More')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('menuitem', { name: 'Copy' })).toHaveFocus()
  expect(document.querySelector('[role=dialog] [role=menu]')).not.toBeNull()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('menuitem', { name: 'Import' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(onSelect).toHaveBeenCalledOnce())
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')
  await expect.element(open).toHaveFocus()
})

it('keeps presses inside from its owner, but still lets them close an open popover', async () => {
  const onPointerDown = vi.fn()
  await renderUi(
    <div onPointerDown={onPointerDown}>
      <Opener>
        {/* Keeps the focus where it is, as toolbar buttons do. */}
        <p onMouseDown={(event) => event.preventDefault()}>Nothing to press</p>
        <Popover>
          <PopoverTrigger>Filter</PopoverTrigger>
          <PopoverContent aria-label="Filter">Only mine</PopoverContent>
        </Popover>
      </Opener>
    </div>,
  )
  await open.click()
  onPointerDown.mockClear()
  await page.getByRole('button', { name: 'Filter' }).click()
  await expect.element(page.getByText('Only mine')).toBeVisible()
  await page.getByText('Nothing to press').click()
  await expect.element(page.getByText('Only mine')).not.toBeInTheDocument()
  await expect.element(panel).toBeVisible()
  expect(onPointerDown).not.toHaveBeenCalled()
})

it('asks before it drops what was typed', async () => {
  function Form() {
    const [text, setText] = useState('')
    return (
      <>
        <UnsavedInput when={text !== ''} />
        <input aria-label="Name" value={text} onChange={(event) => setText(event.target.value)} />
      </>
    )
  }
  await renderUi(
    <>
      <PopupHost />
      <Opener>
        <Form />
      </Opener>
    </>,
  )
  await open.click()
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()

  await open.click()
  await page.getByLabelText('Name').fill('Long')
  for (const close of [() => userEvent.keyboard('{Escape}'), pressBeside]) {
    await close()
    await page.getByRole('button', { name: 'Keep editing' }).click()
    await expect.element(page.getByLabelText('Name')).toHaveValue('Long')
    await expect.element(page.getByText('Keep editing')).not.toBeInTheDocument()
  }
  await panel.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'Discard' }).click()
  await expect.element(panel).not.toBeInTheDocument()
})

it('leaves the field that is typed in before it closes, since that may be what stores it', async () => {
  const onBlur = vi.fn()
  await renderUi(
    <Opener>
      <input aria-label="Name" onBlur={onBlur} />
    </Opener>,
  )
  await open.click()
  await page.getByLabelText('Name').fill('Long')
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
  expect(onBlur).toHaveBeenCalledOnce()
})

it('stays open while a toast is closed over it', async () => {
  await renderUi(
    <>
      <ToastHost />
      <Opener />
    </>,
  )
  await open.click()
  toast.error({ title: 'Not saved', timeout: 0 })
  await page.getByRole('alert').getByRole('button', { name: 'Close' }).click()
  await expect.element(page.getByText('Not saved')).not.toBeInTheDocument()
  await expect.element(panel).toHaveAttribute('data-state', 'open')
})

it('is hidden together with its tab, and leaves the others usable', async () => {
  function Tabs() {
    const [isShown, setIsShown] = useState(true)
    const [root, setRoot] = useState<HTMLElement | null>(null)
    return (
      <>
        <Activity mode={isShown ? 'visible' : 'hidden'}>
          <div ref={setRoot}>
            <DialogPortalContainerProvider container={root}>
              <Dialog defaultOpen>
                <DialogContent>
                  <DialogTitle>Settings</DialogTitle>
                  <Button onClick={() => setIsShown(false)}>Next tab</Button>
                </DialogContent>
              </Dialog>
            </DialogPortalContainerProvider>
          </div>
        </Activity>
        <Button onClick={() => setIsShown(true)}>Back</Button>
      </>
    )
  }
  await renderUi(<Tabs />)
  await page.getByRole('button', { name: 'Next tab' }).click()
  await page.getByRole('button', { name: 'Back' }).click()
  await expect.element(panel).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
})

it('keeps the keyboard when a choice in another dialog has opened it', async () => {
  const onSubmit = vi.fn()
  function Tab() {
    const [root, setRoot] = useState<HTMLElement | null>(null)
    const [below, setBelow] = useState<HTMLElement | null>(null)
    const [isAsking, setIsAsking] = useState(false)
    return (
      <>
        <div ref={setBelow} />
        <div ref={setRoot} />
        <PortalContainerProvider container={root}>
          <DialogPortalContainerProvider container={root} page={below}>
            <Dialog open={root !== null}>
              <DialogContent>
                <DialogTitle>Settings</DialogTitle>
                <OptionSelect
                  aria-label="Group"
                  value="none"
                  options={[
                    { value: 'none', label: 'None' },
                    { value: 'new', label: 'New' },
                  ]}
                  onValueChange={() => setIsAsking(true)}
                />
                <Dialog open={isAsking} onOpenChange={setIsAsking}>
                  <DialogContent>
                    <DialogTitle>New group</DialogTitle>
                    <form onSubmit={onSubmit}>
                      <input aria-label="Name" autoFocus />
                    </form>
                  </DialogContent>
                </Dialog>
              </DialogContent>
            </Dialog>
          </DialogPortalContainerProvider>
        </PortalContainerProvider>
      </>
    )
  }
  await renderUi(<Tab />)
  page.getByRole('combobox', { name: 'Group' }).element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('option', { name: 'None' })).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('option', { name: 'New' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
  await userEvent.keyboard('Letters')
  await expect.element(page.getByLabelText('Name')).toHaveValue('Letters')
  expect(onSubmit).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('combobox', { name: 'Group' })).toHaveFocus()
})

it('stays below another that somebody else opens over it', async () => {
  const onBelowChange = vi.fn()
  function Tab() {
    const [root, setRoot] = useState<HTMLElement | null>(null)
    const [below, setBelow] = useState<HTMLElement | null>(null)
    const [isOver, setIsOver] = useState(false)
    return (
      <>
        <div ref={setBelow} />
        <div ref={setRoot} />
        <DialogPortalContainerProvider container={root} page={below}>
          <Dialog open={root !== null} onOpenChange={onBelowChange}>
            <DialogContent>
              <DialogTitle>New task</DialogTitle>
              <Button onClick={() => setIsOver(true)}>Edit the agent</Button>
            </DialogContent>
          </Dialog>
          <Dialog open={isOver} onOpenChange={setIsOver}>
            <DialogContent>
              <DialogTitle>Agent</DialogTitle>
              <input aria-label="Name" />
            </DialogContent>
          </Dialog>
        </DialogPortalContainerProvider>
      </>
    )
  }
  await renderUi(<Tab />)
  const edit = page.getByRole('button', { name: 'Edit the agent' })
  const agent = page.getByRole('dialog', { name: 'Agent' })
  await edit.click()
  await expect.element(page.getByLabelText('Name')).toHaveFocus()
  const [, overlay] = document.querySelectorAll('[data-slot=dialog-overlay]')
  await userEvent.click(overlay!, { position: { x: 5, y: 5 } })
  await expect.element(agent).not.toBeInTheDocument()
  await expect.element(edit).toHaveFocus()
  expect(onBelowChange).not.toHaveBeenCalled()
})

it('runs a confirmed action once, closes after it and stays open when it fails', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const run = vi.fn<() => Promise<void>>()
  const onOpenChange = vi.fn()
  await renderUi(<ConfirmDialog open onOpenChange={onOpenChange} title="Restore?" onConfirm={run} />)
  const confirm = page.getByRole('button', { name: 'OK' })

  run.mockRejectedValueOnce(new Error('Disk full'))
  await confirm.click()
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce())
  expect(onOpenChange).not.toHaveBeenCalled()

  const { promise, resolve } = Promise.withResolvers<void>()
  run.mockReturnValue(promise)
  await confirm.dblClick()
  expect(run).toHaveBeenCalledTimes(2)
  expect(onOpenChange).not.toHaveBeenCalled()
  resolve()
  await vi.waitFor(() => expect(onOpenChange).toHaveBeenCalledExactlyOnceWith(false))
  warn.mockRestore()
})
