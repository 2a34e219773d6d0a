import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'

import { displays, type Display, type Rectangle, type WindowOptions } from '@runtime'

import { CacheService } from '@main/data/CacheService'
import { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'

import { keepInSight, peekBounds, persistNow, placeBeside, placeWindow } from './windowBounds'

const at = (x: number, y: number, width: number, height: number): Rectangle => ({ x, y, width, height })

/** A laptop with a panel at the top; the second display stands to its right, when it is there. */
const laptop = { bounds: at(0, 0, 1440, 900), workArea: at(0, 30, 1440, 870) } as Display
const second = { bounds: at(1440, 0, 1920, 1080), workArea: at(1440, 0, 1920, 1080) } as Display

/** On Linux it comes on top of the window, and must be in sight. */
const titleBar = process.platform === 'linux' ? 40 : 0

const services = { CacheService }
let app: TestApp<typeof services>
beforeAll(async () => void (app = await testApp({ services })))
afterAll(() => app.stop())

function save(state: object): void {
  app.get('CacheService').setPersist('window.bounds', { Main: state } as never)
}
function restore(): WindowOptions {
  const options: WindowOptions = { width: 1200, height: 760 }
  placeWindow('Main', options)
  return options
}

describe('a window opens', () => {
  it.each([
    ['where it was', at(100, 100, 800, 600), at(100, 100, 800, 600)],
    [
      'inside the work area when it stood partly outside',
      at(900, -20, 800, 600),
      at(640, 30 + titleBar, 800, 600),
    ],
    ['on a display that is left when its own is gone', at(2000, 400, 800, 600), at(640, 300, 800, 600)],
    ['no larger than the work area', at(200, 100, 1900, 1000), at(0, 30 + titleBar, 1440, 870 - titleBar)],
  ])('%s', (_, saved, expected) => {
    vi.spyOn(displays, 'getMatching').mockReturnValue(laptop)
    save({ ...saved, isMaximized: false, displayBounds: second.bounds })
    expect(restore()).toEqual(expected)
  })

  it.each([
    ['no width', { ...at(1, 1, 0, 600), displayBounds: laptop.bounds }],
    ['no display', at(1, 1, 800, 600)],
    ['a text for a number', { ...at(1, 1, 800, 600), x: '1', displayBounds: laptop.bounds }],
  ])('in the middle when the saved state has %s', (_, saved) => {
    vi.spyOn(displays, 'getPrimary').mockReturnValue(laptop)
    save({ ...saved, isMaximized: false })
    expect(restore()).toEqual(at(120, 85, 1200, 760))
  })
})

it.runIf(process.platform === 'linux')('opens the first time with its title bar in sight', () => {
  vi.spyOn(displays, 'getPrimary').mockReturnValue({ ...laptop, workArea: at(0, 0, 1280, 760) })
  save({})
  expect(restore()).toEqual(at(40, 40, 1200, 680))
})

it('trusts the saved place until the displays are known, and then comes into sight', async () => {
  vi.restoreAllMocks()
  save({ ...at(2500, 100, 800, 600), isMaximized: false, displayBounds: second.bounds })
  const window = new FakeWindow(restore())
  expect(window.getBounds()).toEqual(at(2500, 100, 800, 600))
  vi.spyOn(displays, 'whenKnown').mockImplementation(async () => {
    vi.spyOn(displays, 'getMatching').mockReturnValue(laptop)
  })
  await keepInSight(window)
  expect(window.getBounds()).toEqual(at(640, 100, 800, 600))
})

it('saves a window beside the others', () => {
  vi.spyOn(displays, 'getMatching').mockReturnValue(second)
  save({ ...at(0, 30, 800, 600), isMaximized: false, displayBounds: laptop.bounds })
  const window = new FakeWindow(at(1500, 50, 1000, 700))
  window.maximize()
  persistNow(window, 'SubWindow')
  expect(peekBounds('SubWindow')).toEqual({
    ...at(1500, 50, 1000, 700),
    isMaximized: true,
    displayBounds: second.bounds,
  })
  expect(peekBounds('Main')?.width).toBe(800)
})

it('stands beside the window from which it was opened, as far as the display allows', () => {
  vi.spyOn(displays, 'getMatching').mockReturnValue(laptop)
  const size = { width: 600, height: 400 }
  const beside = (other: Rectangle) => placeBeside(new FakeWindow(other), size)
  expect(beside(at(100, 100, 800, 600))).toEqual(at(132, 132, 600, 400))
  expect(beside(at(800, 480, 600, 400))).toEqual(at(832, 500, 600, 400))
})
