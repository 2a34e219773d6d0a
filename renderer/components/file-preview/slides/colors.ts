import { clamp } from '@shared/utils/clamp'

import { attribute, find, findAll, numberOf } from './xml'

/** Colours by name: those of the theme, as the master maps them. */
export type Palette = ReadonlyMap<string, string>

const DEFAULT_MAP = { bg1: 'lt1', tx1: 'dk1', bg2: 'lt2', tx2: 'dk2' }

export function readPalette(theme: Element | undefined, master: Element | undefined): Palette {
  const scheme = find(theme, 'themeElements', 'clrScheme')
  const own = new Map(
    [...(scheme?.children ?? [])].map((entry) => {
      const color = entry.firstElementChild ?? undefined
      return [entry.localName, attribute(color, 'lastClr') ?? attribute(color, 'val') ?? '000000']
    }),
  )
  const map = find(master, 'clrMap')
  const mapped = Object.entries(DEFAULT_MAP).map(([name, usual]): [string, string] => [
    name,
    own.get(attribute(map, name) ?? usual) ?? '000000',
  ])
  return new Map([...own, ...mapped])
}

/** The colour inside an element such as a fill; `placeholder` stands for the one that a style refers to. */
export function readColor(
  from: Element | undefined,
  palette: Palette,
  placeholder?: string,
): string | undefined {
  const color = [...(from?.children ?? [])].find(({ localName }) => localName.endsWith('Clr'))
  if (!color) return undefined
  const value = attribute(color, 'val') ?? ''
  const name = color.localName === 'schemeClr' && value !== 'phClr' ? palette.get(value) : undefined
  const hex =
    value === 'phClr' ? placeholder : (name ?? attribute(color, 'lastClr') ?? PRESETS[value] ?? value)
  if (!/^[\da-f]{6}$/i.test(hex ?? '')) return undefined
  return change(hex!, color)
}

const PRESETS: Readonly<Record<string, string>> = {
  black: '000000',
  white: 'ffffff',
  red: 'ff0000',
  green: '008000',
  blue: '0000ff',
  yellow: 'ffff00',
  gray: '808080',
}

/** Shares are written in hundred thousandths. */
const share = (from: Element, name: string) => {
  const value = numberOf(find(from, name), 'val')
  return value === undefined ? undefined : value / 100_000
}

function change(hex: string, color: Element): string {
  let channels = [0, 2, 4].map((at) => Number.parseInt(hex.slice(at, at + 2), 16) / 255)
  const mix = (target: number, amount: number) =>
    void (channels = channels.map((channel) => channel * amount + target * (1 - amount)))
  const [shade, tint] = [share(color, 'shade'), share(color, 'tint')]
  if (shade !== undefined) mix(0, shade)
  if (tint !== undefined) mix(1, tint)
  const [factor, offset] = [share(color, 'lumMod') ?? 1, share(color, 'lumOff') ?? 0]
  if (factor !== 1 || offset !== 0) channels = changeLightness(channels, (light) => light * factor + offset)
  const alpha = share(color, 'alpha') ?? 1
  return `rgb(${channels.map((channel) => Math.round(clamp(channel, 0, 1) * 255)).join(' ')} / ${alpha})`
}

/** Moves the lightness of a colour and keeps its hue. */
function changeLightness(channels: number[], to: (light: number) => number): number[] {
  const [least, most] = [Math.min(...channels), Math.max(...channels)]
  const light = (least + most) / 2
  const next = clamp(to(light), 0, 1)
  const roomOf = (value: number) => 1 - Math.abs(2 * value - 1)
  const scale = roomOf(light) ? roomOf(next) / roomOf(light) : 0
  return channels.map((channel) => next + (channel - light) * scale)
}

export interface Gradient {
  stops: { color: string; at: number }[]
  /** In degrees, clockwise from the left to the right. */
  angle: number
}
export type Paint = string | Gradient

/** What an area is filled with: null for nothing on purpose, undefined where the element doesn't say. */
export function readFill(
  from: Element | undefined,
  palette: Palette,
  placeholder?: string,
): Paint | null | undefined {
  if (find(from, 'noFill')) return null
  const gradient = find(from, 'gradFill')
  if (!gradient) return readColor(find(from, 'solidFill'), palette, placeholder)
  const stops = findAll(find(gradient, 'gsLst'), 'gs')
    .map((stop) => ({
      color: readColor(stop, palette, placeholder) ?? 'transparent',
      at: numberOf(stop, 'pos') ?? 0,
    }))
    .map(({ color, at }) => ({ color, at: at / 1000 }))
    .toSorted((a, b) => a.at - b.at)
  return { stops, angle: (numberOf(find(gradient, 'lin'), 'ang') ?? 0) / 60_000 }
}

export function toCssBackground(paint: Paint): string {
  if (typeof paint === 'string') return paint
  const stops = paint.stops.map(({ color, at }) => `${color} ${at}%`)
  return `linear-gradient(${paint.angle + 90}deg, ${stops.join(', ')})`
}
