import './index.css'

import { afterEach, expect, it } from 'vitest'

import { getForegroundColor } from '@renderer/components/kit'

const surfaces = ['sidebar', 'background', 'card', 'popover', 'muted', 'secondary']
/** What must stand out on every surface. */
const texts = [
  'ring',
  'foreground',
  'muted-foreground',
  'foreground-tertiary',
  'primary-text',
  'destructive-text',
  'success-text',
  'warning-text',
  'info-text',
]
const fills = ['primary', 'solid', 'solid-hover', 'destructive', 'success', 'warning', 'info']

const accents = ['#2563EB', '#EAB308', '#111111', '#F5F5F5', '#00FF00', '#7C3AED']

const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!

/** Lays colours over each other as the page does, and reads the luminance of the result. */
function luminance(...names: string[]): number {
  const style = getComputedStyle(document.body)
  for (const name of names) {
    document.body.style.color = `var(--${name})`
    canvas.fillStyle = style.color
    canvas.fillRect(0, 0, 1, 1)
  }
  const [red, green, blue] = [...canvas.getImageData(0, 0, 1, 1).data].map((value) => {
    const channel = value / 255
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

function contrast(a: number, b: number): number {
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
}

afterEach(() => {
  document.documentElement.removeAttribute('class')
  document.documentElement.removeAttribute('style')
})

it.each(['light', 'dark'].flatMap((theme) => accents.map((accent) => [theme, accent] as const)))(
  'keeps every text readable in the %s theme with the accent %s',
  (theme, accent) => {
    const root = document.documentElement
    root.className = theme
    root.style.setProperty('--zs-theme-primary', accent)
    root.style.setProperty('--zs-theme-primary-foreground', getForegroundColor(accent))

    const weak: string[] = []
    const check = (text: string, ...under: string[]) => {
      const ratio = contrast(luminance(...under, text), luminance(...under))
      // The mark of the focus is a shape, not a text.
      if (ratio < (text === 'ring' ? 3 : 4.5))
        weak.push(`${text} on ${under.join(' + ')}: ${ratio.toFixed(2)}`)
    }
    for (const surface of surfaces) for (const text of texts) check(text, surface)
    for (const fill of fills) check(`${fill.replace('-hover', '')}-foreground`, fill)
    // A chosen row, and one under the pointer.
    for (const surface of ['background', 'popover']) {
      check('primary-text', surface, 'selected')
      check('muted-foreground', surface, 'accent')
      check('destructive-text', surface, 'accent')
    }
    expect(weak).toEqual([])
  },
)
