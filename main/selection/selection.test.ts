import { expect, it } from 'vitest'

import { anchorOf, calculateToolbarPosition, placeAtToolbar } from './placement'
import { isWatched, type ProgramFilter } from './programs'

const screen = { x: 0, y: 0, width: 1200, height: 800 }
const toolbar = { width: 200, height: 40 }

it.each([
  ['topLeft', { x: 10, y: 5 }, { x: 0, y: 32 }],
  ['topMiddle', { x: 500, y: 400 }, { x: 400, y: 360 }],
  ['bottomMiddle', { x: 1190, y: 790 }, { x: 1000, y: 728 }],
  ['middleRight', { x: 300, y: 300 }, { x: 300, y: 280 }],
] as const)('puts the toolbar %s of %o onto the screen', (orientation, point, place) => {
  expect(calculateToolbarPosition(point, orientation, toolbar, screen)).toEqual(place)
})

it('leaves the selected text to be seen, whichever way it was selected', () => {
  const [top, bottom] = [
    { x: 100, y: 100 },
    { x: 300, y: 200 },
  ]
  const place = (from: typeof top, to: typeof top) => {
    const { point, orientation } = anchorOf({ from, to })
    return calculateToolbarPosition(point, orientation, toolbar, screen).y
  }
  expect(place(top, bottom)).toBeGreaterThan(bottom.y)
  expect(place(bottom, top) + toolbar.height).toBeLessThan(top.y)
})

it('keeps the window for an action on the screen, however large it was', () => {
  const place = placeAtToolbar({ x: 1000, y: 700, ...toolbar }, { width: 500, height: 2000 }, screen)
  expect(place).toEqual({ x: 694, y: 6, width: 500, height: 788 })
})

it.each<[program: string, filter: Partial<ProgramFilter>, isWatched: boolean]>([
  ['Code.exe', { filterMode: 'whitelist', filterList: ['code'] }, true],
  ['XTerm', { filterMode: 'whitelist', filterList: ['code'] }, false],
  ['', { filterMode: 'whitelist', filterList: ['code'] }, true],
  ['XTerm', { filterMode: 'blacklist', filterList: ['term'] }, false],
  ['org.gnome.Nautilus', { filterMode: 'blacklist' }, false],
  ['org.gnome.Nautilus', { filterMode: 'blacklist', triggerMode: 'ctrlkey' }, true],
  ['XTerm', { filterList: ['term'] }, true],
])('watches "%s" with %o: %s', (program, filter, expected) => {
  const usual: ProgramFilter = { triggerMode: 'selected', filterMode: 'default', filterList: [] }
  expect(isWatched(program, { ...usual, ...filter })).toBe(expected)
})
