import '@renderer/styles/index.css'
import { mainProcess } from '@renderer/services/testing'

import { beforeAll, expect, it, vi } from 'vitest'

import { initI18n } from '@renderer/i18n'

import {
  captureScrollable,
  convertImageToPng,
  decodeDataUrlBytes,
  ENTITY_IMAGE_DIMENSION,
  getImageBlobFromSource,
  inlineLocalImageSources,
  makeSvgSizeAdaptive,
  prepareEntityImageBytes,
  svgToCanvas,
} from '.'

beforeAll(initI18n)

function addToPage<Element extends HTMLElement = HTMLElement>(html: string): Element {
  document.body.innerHTML = html
  return document.body.firstElementChild as Element
}

it.each([
  ['%3Csvg%3e', '<svg>'],
  ['100% of %zz', '100% of %zz'],
  ['%E5%AD%97字', '字字'],
])('reads the payload %s', (payload, text) => {
  expect(new TextDecoder().decode(decodeDataUrlBytes(payload))).toBe(text)
})

it.each(['data:image/png', 'data:,x', 'data:;base64,AA=='])('refuses %s', async (source) => {
  await expect(getImageBlobFromSource(source)).rejects.toThrow('Invalid image data URL')
})

/** Left half red, right half blue, with a green edge of 50 pixels on both sides. */
async function flag(type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(300, 200)
  const context = canvas.getContext('2d')!
  const stripes = { green: [0, 300], red: [50, 100], blue: [150, 100] } as const
  for (const [color, [x, width]] of Object.entries(stripes)) {
    context.fillStyle = color
    context.fillRect(x, 0, width, 200)
  }
  return canvas.convertToBlob({ type })
}

function colorAt(image: CanvasImageSource, x: number, y: number): number[] {
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  context.drawImage(image, -x, -y)
  return [...context.getImageData(0, 0, 1, 1).data].map((value) => (value > 127 ? 1 : 0))
}

it('makes the middle of a picture the image of a record', async () => {
  const bytes = await prepareEntityImageBytes(await flag('image/png'))
  const bitmap = await createImageBitmap(new Blob([bytes]))
  expect([bitmap.width, bitmap.height]).toEqual([ENTITY_IMAGE_DIMENSION, ENTITY_IMAGE_DIMENSION])
  expect(colorAt(bitmap, 5, 5)).toEqual([1, 0, 0, 1])
  expect(colorAt(bitmap, ENTITY_IMAGE_DIMENSION - 5, 5)).toEqual([0, 0, 1, 1])
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><rect width="9" height="9" fill="red"/></svg>'
  const drawn = await prepareEntityImageBytes(new Blob([drawing], { type: 'image/svg+xml' }))
  expect(colorAt(await createImageBitmap(new Blob([drawn])), 5, 5)).toEqual([1, 0, 0, 1])
  await expect(prepareEntityImageBytes(new Blob(['no picture']))).rejects.toThrow('could not be read')
})

it('leaves a PNG alone and makes one of anything else', async () => {
  const png = await flag('image/png')
  expect(await convertImageToPng(png)).toBe(png)
  expect((await convertImageToPng(await flag('image/jpeg'))).type).toBe('image/png')
})

it('draws an SVG in the size of its view box, also with letters beyond Latin', async () => {
  const svg = addToPage<HTMLElement>(
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 50"><title>字 #1</title><rect width="50" height="50" fill="red"/></svg>',
  ) as unknown as SVGElement
  const canvas = await svgToCanvas(svg)
  expect([canvas.width, canvas.height]).toEqual([300, 150])
  expect(colorAt(canvas, 149, 149)).toEqual([1, 0, 0, 1])
  expect(colorAt(canvas, 151, 149)).toEqual([0, 0, 0, 0])
})

it('lets a drawing grow with its container up to its own width', () => {
  const svg = addToPage('<svg width="200" height="80"></svg>')
  makeSvgSizeAdaptive(svg)
  expect(svg.outerHTML).toContain('viewBox="0 0 200 80"')
  expect(svg.style.maxWidth).toBe('200px')
  expect(svg.getAttribute('width')).toBe('100%')
})

it('loads each local picture once for a capture, and puts everything back', async () => {
  const read: unknown[] = []
  const content = new Uint8Array(await (await flag('image/png')).arrayBuffer())
  mainProcess.answer('file.read', ({ handle }: { handle: { path: string } }) => {
    read.push(handle.path)
    if (handle.path.includes('gone')) throw new Error('no such file')
    return { content, mime: 'image/png', version: { mtime: 0, size: content.length } }
  })
  const html = `<div><img src="file:///a%20b.png"><img src="file:///a%20b.png"><img src="file:///gone.png"></div>`
  const root = addToPage(html)
  const restore = await inlineLocalImageSources(root)
  expect(read).toEqual(['/a b.png', '/gone.png'])
  expect([...root.querySelectorAll('img')].map(({ src }) => src.slice(0, 14))).toEqual([
    'data:image/png',
    'data:image/png',
    'file:///gone.p',
  ])
  restore()
  expect(root.outerHTML).toBe(html)
})

it('captures what is scrolled out of sight, but nothing endless', async () => {
  const box = (height: number) => {
    const element = addToPage(
      `<div style="height: 100px; width: 200px; overflow: auto"><div style="height: ${height}px; background: linear-gradient(red 50%, blue 50%)"></div></div>`,
    )
    return { current: element }
  }
  const canvas = (await captureScrollable(box(600)))!
  expect(canvas.height).toBe(600 * devicePixelRatio)
  expect(colorAt(canvas, 20, 10)).toEqual([1, 0, 0, 1])
  expect(colorAt(canvas, 20, 590)).toEqual([0, 0, 1, 1])
  await expect(captureScrollable(box(40_000))).rejects.toThrow('too large')
  expect(await captureScrollable({ current: null })).toBeUndefined()
})

it('draws a text whatever has become of its pictures', async () => {
  const element = addToPage(
    '<div><p style="height: 50px; background: red"><img alt=""><img alt="" src="data:image/png,x"><img alt="" src="/"></p></div>',
  )
  const canvas = (await captureScrollable({ current: element }))!
  expect(colorAt(canvas, 300, 40)).toEqual([1, 0, 0, 1])
})

it('draws emojis in a picture, also where the system has none', async () => {
  const element = addToPage('<p style="width: 60px; font: 50px/60px var(--font-family)">🟥</p>')
  const isLoaded = async () => {
    await document.fonts.ready
    expect(element.getBoundingClientRect().height && document.fonts.status).toBe('loaded')
  }
  await vi.waitFor(isLoaded)
  const canvas = (await captureScrollable({ current: element }))!
  expect(colorAt(canvas, 30 * devicePixelRatio, 30 * devicePixelRatio)).toEqual([1, 0, 0, 1])
})
