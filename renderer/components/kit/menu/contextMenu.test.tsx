import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  PortalContainerProvider,
} from '..'
import { renderUi, stopClock } from '../testing'

/** A right click whose button is still down when the menu has opened. */
async function openUnderPointer() {
  stopClock()
  const area = page.getByText('Topic').element()
  area.dispatchEvent(
    new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: 60, clientY: 40 }),
  )
  await expect.element(page.getByRole('menu')).toBeVisible()
}
const release = (target: Element | Window) =>
  target.dispatchEvent(new PointerEvent('pointerup', { bubbles: true, cancelable: true }))

async function setUp(disabled = false) {
  const onSelect = vi.fn()
  const onContextMenu = vi.fn()
  await renderUi(
    <ContextMenu>
      <ContextMenuTrigger disabled={disabled} onContextMenu={onContextMenu}>
        Topic
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuItem onSelect={onSelect}>Rename</ContextMenuItem>
      </ContextMenuContent>
    </ContextMenu>,
  )
  return { onSelect, onContextMenu }
}
const item = () => page.getByRole('menuitem').element()

it('does not choose the row under the opening right click, but the next one', async () => {
  const { onSelect } = await setUp()
  await openUnderPointer()
  release(item())
  expect(onSelect).not.toHaveBeenCalled()
  release(item())
  expect(onSelect).toHaveBeenCalledOnce()
})

it('takes the first release once the opening one has happened elsewhere', async () => {
  const { onSelect } = await setUp()
  await openUnderPointer()
  release(window)
  release(item())
  expect(onSelect).toHaveBeenCalledOnce()
})

it('takes a release after the button was held for long', async () => {
  const { onSelect } = await setUp()
  await openUnderPointer()
  vi.advanceTimersByTime(1000)
  release(item())
  expect(onSelect).toHaveBeenCalledOnce()
})

it('tells of a right click on a disabled area, and opens nothing', async () => {
  const { onContextMenu } = await setUp(true)
  await page.getByText('Topic').click({ button: 'right' })
  expect(onContextMenu).toHaveBeenCalledOnce()
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
})

it.each([
  ['the nearest container', 'near'],
  ['the one it is given', 'given'],
] as const)('is drawn in %s', async (_name, place) => {
  const near = document.body.appendChild(document.createElement('div'))
  const given = document.body.appendChild(document.createElement('div'))
  await renderUi(
    <PortalContainerProvider container={near}>
      <ContextMenu>
        <ContextMenuTrigger>Topic</ContextMenuTrigger>
        <ContextMenuContent portalContainer={place === 'given' ? given : undefined}>
          <ContextMenuItem>Rename</ContextMenuItem>
        </ContextMenuContent>
      </ContextMenu>
    </PortalContainerProvider>,
  )
  await openUnderPointer()
  expect((place === 'given' ? given : near).querySelector('[role=menu]')).not.toBeNull()
})

it('gives the keyboard back to a button that its row shows only meanwhile', async () => {
  await renderUi(
    <div role="row" tabIndex={0} className="group">
      <div className="invisible group-focus-within:visible has-data-[state=open]:visible">
        <DropdownMenu>
          <DropdownMenuTrigger>More</DropdownMenuTrigger>
          <DropdownMenuContent>
            <DropdownMenuItem>Rename</DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
    </div>,
  )
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  await expect.element(page.getByRole('menuitem')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'More' })).toHaveFocus()
})
