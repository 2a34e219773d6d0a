import { isDeepStrictEqual } from 'node:util'

import { displays, type AppWindow, type Rectangle, type WindowOptions } from '@runtime'
import { clamp } from '@shared/utils/clamp'

import { application } from '../../core/application'
import { isLinux } from '../../core/platform'
import type { SavedBounds } from '../../data/CacheService'
import type { WindowType } from './windowTypes'

const KEY = 'window.bounds'
/** What the runtime makes up until the system has told its displays; slow systems do so after the start. */
const UNKNOWN_DISPLAY = 'default'
/** How far a new window stands from the one beside which it opens, so that both can be seen. */
const STEP = 32
/** Where the pointer holds a tab that was pulled out, seen from the corner of its new window. */
const GRIP = { x: 120, y: 16 }

/** On Linux the title bar comes on top of a window's height, and out of sight nobody could drag or close it. */
const TITLE_BAR = isLinux ? 40 : 0

/** The saved state of a type; an unusable entry counts as none. */
export function peekBounds(type: WindowType): SavedBounds | undefined {
  const saved = application.get('CacheService').getPersist(KEY)[type]
  return saved && isRectangle(saved) && isRectangle(saved.displayBounds) ? saved : undefined
}

/** Puts a new window where its type was last, the first time into the middle of the screen. */
export function placeWindow(type: WindowType, options: WindowOptions): void {
  const saved = peekBounds(type)
  if (!saved) return placeInMiddle(options)
  const { x, y, width, height } = saved
  const { id, workArea } = displays.getMatching(saved.displayBounds)
  const place = { x, y, width, height }
  Object.assign(options, id === UNKNOWN_DISPLAY ? place : clampInto(place, workArea))
}

/** Puts a new window into the middle of the screen, if that is known. */
export function placeInMiddle(options: WindowOptions): void {
  const { id, workArea } = displays.getPrimary()
  if (id === UNKNOWN_DISPLAY) return
  Object.assign(options, clampInto(centre(belowTitleBar(options, workArea), workArea), workArea))
}

/** Puts a new window a step away from another one. */
export function placeBeside(other: AppWindow, { width = 0, height = 0 }: WindowOptions): Rectangle {
  const bounds = other.getNormalBounds()
  const place = { x: bounds.x + STEP, y: bounds.y + STEP, width, height }
  return clampInto(place, displays.getMatching(bounds).workArea)
}

/** Puts a new window where the pointer holds it by its upper edge. */
export function placeUnder({ x, y }: Pick<Rectangle, 'x' | 'y'>, options: WindowOptions): Rectangle {
  const { width = 0, height = 0 } = options
  const place = { x: Math.round(x - GRIP.x), y: Math.round(y - GRIP.y), width, height }
  return clampInto(place, displays.getMatching({ x, y, width: 1, height: 1 }).workArea)
}

/**
 * Puts a window that is used again where its options say, else into the middle of its display. It also leaves full
 * screen or whatever else it was in.
 */
export function placeAgain(window: AppWindow, options: WindowOptions): void {
  const bounds = window.getNormalBounds()
  const { width = bounds.width, height = bounds.height } = options
  const middle = centre({ width, height }, displays.getMatching(bounds).workArea)
  window.setBounds({ x: options.x ?? middle.x, y: options.y ?? middle.y, width, height })
}

/** For a window that was placed before its display was known: that may be gone. */
export async function keepInSight(window: AppWindow): Promise<void> {
  if (displays.getPrimary().id !== UNKNOWN_DISPLAY) return
  await displays.whenKnown()
  if (window.isDestroyed() || window.isMaximized()) return
  const bounds = window.getNormalBounds()
  const place = clampInto(bounds, displays.getMatching(bounds).workArea)
  if (!isDeepStrictEqual(place, bounds)) window.setBounds(place)
}

/** Saves where a window stands now. */
export function persistNow(window: AppWindow, type: WindowType): void {
  if (window.isDestroyed()) return
  const { x, y, width, height } = window.getNormalBounds()
  const displayBounds = displays.getMatching({ x, y, width, height }).bounds
  const cache = application.get('CacheService')
  const state = { x, y, width, height, isMaximized: window.isMaximized(), displayBounds }
  cache.setPersist(KEY, { ...cache.getPersist(KEY), [type]: state })
}

/** The rectangle itself when it lies inside the area, else the nearest one that does and leaves room for a title bar. */
function clampInto(rectangle: Rectangle, area: Rectangle): Rectangle {
  const place = nearestIn(area, rectangle)
  if (isDeepStrictEqual(place, rectangle)) return place
  return nearestIn({ ...area, y: area.y + TITLE_BAR, height: area.height - TITLE_BAR }, rectangle)
}

function nearestIn(area: Rectangle, rectangle: Rectangle): Rectangle {
  const width = Math.min(rectangle.width, area.width)
  const height = Math.min(rectangle.height, area.height)
  return {
    x: clamp(rectangle.x, area.x, area.x + area.width - width),
    y: clamp(rectangle.y, area.y, area.y + area.height - height),
    width,
    height,
  }
}

const belowTitleBar = ({ width, height = 0 }: WindowOptions, area: Rectangle): WindowOptions => ({
  width,
  height: Math.min(height, area.height - 2 * TITLE_BAR),
})

/** A rectangle of this size in the middle of the area. */
export function centre({ width = 0, height = 0 }: WindowOptions, area: Rectangle): Rectangle {
  const x = Math.round(area.x + (area.width - width) / 2)
  const y = Math.round(area.y + (area.height - height) / 2)
  return { x, y, width, height }
}

function isRectangle(value: Partial<Rectangle> | undefined): value is Rectangle {
  if (!value) return false
  const { x, y, width, height } = value
  return [x, y, width, height].every(Number.isFinite) && width! > 0 && height! > 0
}
