import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import {
  Button,
  Dialog,
  DialogContent,
  DialogTitle,
  HoverCard,
  HoverCardContent,
  HoverCardTrigger,
  NormalTooltip,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Selector,
  Tooltip,
} from '..'
import { renderUi } from '../testing'
import { getNodeText } from './Selector'

it('opens tooltips, popovers and hover cards inside a dialog, above it', async () => {
  await renderUi(
    <Dialog open>
      <DialogContent>
        <DialogTitle>Settings</DialogTitle>
        <Tooltip content="Says more">
          <Button>Hint</Button>
        </Tooltip>
        <Popover>
          <PopoverTrigger>More</PopoverTrigger>
          <PopoverContent aria-label="More">
            <Tooltip content="Deeper still">
              <Button>Inside</Button>
            </Tooltip>
          </PopoverContent>
        </Popover>
        <HoverCard openDelay={0}>
          <HoverCardTrigger href="#card">Card</HoverCardTrigger>
          <HoverCardContent>A preview</HoverCardContent>
        </HoverCard>
      </DialogContent>
    </Dialog>,
  )
  const dialog = page.getByRole('dialog', { name: 'Settings' })
  /** Whether the point in its middle belongs to it, and not to something that lies above it. */
  const isOnTop = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  }
  await page.getByRole('button', { name: 'Hint' }).hover()
  const tooltip = () => dialog.element().querySelector('[data-slot=tooltip-content]')!
  await vi.waitFor(() => expect(isOnTop(tooltip())).toBe(true))

  await page.getByText('More').click()
  await page.getByRole('button', { name: 'Inside' }).hover()
  await vi.waitFor(() => {
    expect(tooltip()).toHaveTextContent('Deeper still')
    expect(isOnTop(tooltip())).toBe(true)
  })
  await page.getByText('Settings').click()

  await page.getByText('Card', { exact: true }).hover()
  const card = dialog.getByText('A preview')
  await expect.element(card).toBeVisible()
  await vi.waitFor(() => expect(isOnTop(card.element())).toBe(true))
})

it('opens no hover card that has come under a pointer at rest', async () => {
  const onMove = vi.fn<(event: PointerEvent) => void>()
  document.addEventListener('pointermove', onMove, { once: true })
  await renderUi(
    <>
      <p>Text</p>
      <HoverCard openDelay={0}>
        <HoverCardTrigger href="#card">Card</HoverCardTrigger>
        <HoverCardContent>A preview</HoverCardContent>
      </HoverCard>
    </>,
  )
  await page.getByText('Text').hover()
  const { screenX, screenY } = onMove.mock.lastCall![0]
  const enter = (x: number) =>
    page
      .getByText('Card')
      .element()
      .dispatchEvent(new PointerEvent('pointerover', { bubbles: true, screenX: x, screenY }))
  enter(screenX)
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(page.getByText('A preview').query()).toBeNull()
  enter(screenX + 1)
  await expect.element(page.getByText('A preview')).toBeVisible()
})

it('takes the title for the text, and shows nothing for an empty one', async () => {
  const onClick = vi.fn()
  const screen = await renderUi(
    <Tooltip title="The title" onClick={onClick}>
      <Button>Here</Button>
    </Tooltip>,
  )
  const button = page.getByRole('button')
  await button.hover()
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('The title')
  for (const off of [{ content: '' }, { isDisabled: true }]) {
    await screen.rerender(
      <Tooltip title="The title" onClick={onClick} {...off}>
        <Button>Here</Button>
      </Tooltip>,
    )
    await button.click()
    expect(page.getByRole('tooltip').all()).toHaveLength(0)
  }
  expect(onClick).toHaveBeenCalledTimes(2)
})

it('puts a plain tooltip on the element itself', async () => {
  const onOpenChange = vi.fn()
  await renderUi(
    <NormalTooltip content="Cited" triggerProps={{ 'aria-label': 'Source' }} onOpenChange={onOpenChange}>
      <a href="#source">1</a>
    </NormalTooltip>,
  )
  await page.getByRole('link', { name: 'Source' }).hover()
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('Cited')
  expect(onOpenChange).toHaveBeenLastCalledWith(true)

  document.documentElement.dispatchEvent(new MouseEvent('mouseleave')) // Out of the window.
  await vi.waitFor(() => expect(page.getByRole('tooltip').all()).toHaveLength(0))
})

it('keeps what was typed into a closed popover, and leaves Escape to others meanwhile', async () => {
  const onEscape = vi.fn()
  await renderUi(
    <div onKeyDown={(event) => event.key === 'Escape' && onEscape(event.defaultPrevented)}>
      <Popover mountStrategy="lazy-keep">
        <PopoverTrigger>Filter</PopoverTrigger>
        <PopoverContent aria-label="Filter">
          <input aria-label="Words" />
        </PopoverContent>
      </Popover>
    </div>,
  )
  const trigger = page.getByRole('button', { name: 'Filter' })
  expect(document.querySelector('input')).toBeNull()
  await trigger.click()
  const field = page.getByRole('textbox')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('tides{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  await expect.element(trigger).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  expect(onEscape).toHaveBeenLastCalledWith(false)
  await trigger.click()
  await expect.element(field).toHaveValue('tides')
  await expect.element(field).toHaveFocus()
})

it('selects a value by keyboard, be it a number or its text', async () => {
  const onChange = vi.fn()
  const options = [1, 2, 3].map((value) => ({ value, label: `Level ${value}` }))
  await renderUi(<Selector aria-label="Level" options={options} value={'2' as never} onChange={onChange} />)
  const field = page.getByRole('button', { name: 'Level: Level 2' })
  field.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('option', { name: 'Level 2' })).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(onChange).toHaveBeenCalledExactlyOnceWith(3)
  await expect.element(field).toHaveFocus()
})

it('reads a label without its hidden pictures', () => {
  expect(
    getNodeText([
      <i key="i" aria-hidden>
        ★
      </i>,
      1,
      'a',
      null,
      <b key="b">c</b>,
    ]),
  ).toBe('1ac')
})
