import { expect, it } from 'vitest'

import { cn, generateColorFromChar, getForegroundColor, joinPath, mergeUiProps } from '.'
import { Button, classNames, Popover, PopoverTrigger, UiDataSlot } from '.'
import { renderUi } from './testing'

it('joins class names, and lets the later of two conflicting ones win', () => {
  expect(classNames('a', 0, ['b', ['c']], { d: true, e: false })).toBe('a b c d')
  expect(cn('text-center rounded-full p-2', 'text-left', 'rounded-[20%]')).toBe('p-2 text-left rounded-[20%]')
  expect(cn('text-2xs text-muted-foreground')).toBe('text-2xs text-muted-foreground')
})

it('keeps every property of the caller and both identifiers', () => {
  const onClick = () => undefined
  const merged = mergeUiProps({ onClick, 'data-ui': 'app.search' }, 'part:dialog-content')
  expect(merged).toEqual({ onClick, 'data-ui': 'part:dialog-content app.search' })
  expect(mergeUiProps(undefined, 'ui.item')).toEqual({ 'data-ui': 'ui.item' })
})

it('keeps the identifiers and the handlers of a part and of the child that it renders as', async () => {
  const presses: string[] = []
  const screen = await renderUi(
    <Popover onOpenChange={() => presses.push('part')}>
      <PopoverTrigger asChild>
        <UiDataSlot>
          <Button data-ui="chat.tools" onClick={() => presses.push('child')}>
            Tools
          </Button>
        </UiDataSlot>
      </PopoverTrigger>
    </Popover>,
  )
  const button = screen.getByRole('button')
  await button.click()
  expect(presses).toEqual(['child', 'part'])
  expect(button.element().getAttribute('data-ui')?.split(' ').sort()).toEqual([
    'chat.tools',
    'part:button',
    'part:popover-trigger',
  ])
  expect(button.element().getAttribute('data-state')).toBe('open')
})

it.each([
  ['#FFFFFF', '#000000'],
  ['#000000', '#FFFFFF'],
  ['#fff', '#000000'],
  ['#2563EB', '#FFFFFF'],
])('finds the readable text colour on %s', (background, foreground) => {
  expect(getForegroundColor(background)).toBe(foreground)
})

it.each(['2563EB', '#2563', '#12345G', ''])('refuses "%s" as a colour', (text) => {
  expect(() => getForegroundColor(text)).toThrow(`Invalid hex color string: ${text}`)
})

it('derives the colour of a letter avatar from the first character', () => {
  expect([generateColorFromChar('Ada'), generateColorFromChar('O')]).toEqual(['#422c53', '#4471e9'])
  expect(generateColorFromChar('')).toBe(generateColorFromChar(undefined))
})

it.each([
  ['/a/', '\\b', '/a/b'],
  [undefined, '/b', 'b'],
  ['/a', '//b/c', '/a/b/c'],
])('joins %s and %s', (base, relative, joined) => {
  expect(joinPath(base, relative)).toBe(joined)
})
