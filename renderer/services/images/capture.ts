import type { RefObject } from 'react'

import i18n from '@renderer/i18n'

import { describeLoadedEmojis } from '../emojiFont'
import { loggerService } from '../LoggerService'
import { blobToDataUrl, getImageBlobFromSource } from './blobs'

const logger = loggerService.withContext('Images')

/** No browser draws a larger canvas. */
const MAX_SIDE = 32_767
const TRANSPARENT_IMAGE_PLACEHOLDER =
  'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

/** The whole content of a scrolling element as one picture; nothing when there is no element. */
export async function captureScrollable(
  ref: RefObject<HTMLElement | null>,
): Promise<HTMLCanvasElement | undefined> {
  const element = ref.current
  if (!element) return undefined
  const { getFontEmbedCSS, toSvg } = await import('html-to-image')
  // Long texts leave out what is out of sight.
  element.toggleAttribute('data-whole', true)
  const unzoom = layOutUnzoomed(element)
  const { scrollWidth: width, scrollHeight: height } = element

  let restore: (() => void) | undefined
  try {
    if (width > MAX_SIDE || height > MAX_SIDE) throw new Error(i18n.t('message.error.dimension_too_large'))
    restore = await inlineLocalImageSources(element)
    const style = getComputedStyle(element)
    const fonts = await Promise.all([getFontEmbedCSS(element), describeLoadedEmojis()])
    const options = {
      filter: isDrawn,
      fontEmbedCSS: [...fonts, describeSystemFonts(), describeVariables(style)].join('\n'),
      backgroundColor: style.getPropertyValue('--background'),
      cacheBust: true,
      imagePlaceholder: TRANSPARENT_IMAGE_PLACEHOLDER,
      // What can't be shown costs only itself.
      onImageErrorHandler: () => {},
      includeStyleProperties: Array.from(style)
        .filter((name) => !UNSEEN.test(name))
        // By its usual name the library makes letters smaller, and the small ones of formulas by a tenth.
        .map((name) => (name === 'font-size' ? 'FONT-SIZE' : name)),
      width,
      height,
      style: {
        backgroundColor: style.backgroundColor,
        color: style.color,
        height: 'auto',
        maxHeight: 'none',
        overflow: 'visible',
        position: 'static',
        scrollbarWidth: 'none',
        transform: 'none',
        zoom: '1',
      },
    }
    const copy = await toSvg(element, options)
    // Pictures and fonts that the first drawing had to load are missing in it.
    const first = await draw(copy, width, height, options.backgroundColor)
    Object.assign(first, { width: 0, height: 0 })
    return await draw(copy, width, height, options.backgroundColor)
  } catch (error) {
    logger.error('Error capturing scrollable element:', error)
    throw error
  } finally {
    element.removeAttribute('data-whole')
    unzoom()
    restore?.()
  }
}

/**
 * The picture is laid out by itself, where one pixel is one. On a zoomed page and on many screens letters are a trace narrower,
 * and what just fits there would take a line more. To the eye the element stays as it is. Answers the function that undoes it.
 */
function layOutUnzoomed(element: HTMLElement): () => void {
  const { offsetWidth, offsetHeight, scrollTop } = element
  const before = element.style.cssText
  Object.assign(element.style, {
    width: `${offsetWidth}px`,
    height: `${offsetHeight}px`,
    flex: 'none',
    zoom: `${1 / devicePixelRatio}`,
    transform: `scale(${devicePixelRatio})`,
    transformOrigin: '0 0',
  })
  return () => {
    element.style.cssText = before
    element.scrollTop = scrollTop
  }
}

async function draw(
  address: string,
  width: number,
  height: number,
  background: string,
): Promise<HTMLCanvasElement> {
  const image = new Image()
  image.src = address
  await image.decode()
  await new Promise(requestAnimationFrame)
  // A sharp screen has more than one pixel for each of ours.
  const scale = Math.min(devicePixelRatio, MAX_SIDE / Math.max(width, height))
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: width * scale, height: height * scale })
  const context = canvas.getContext('2d')!
  context.fillStyle = background
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas
}

/**
 * All properties of thousands of elements take half a minute, in which the window stands still. These don't show in a picture,
 * or say again what others do.
 */
const UNSEEN =
  /^(?:--|animation|transition|timeline|scroll|overscroll|view-|offset-|cursor|pointer-events|user-select|touch-action|will-change|caret|page|break-|orphans|widows|speak|interactivity|container|anchor|position-|contain-intrinsic|-webkit-(?:user|tap|locale|rtl|mask))|(?:^|-)(?:inline|block)(?:-|$)/

/** Names of ours for fonts of the system, such as that of coloured faces. The library takes along only what comes from a file. */
const describeSystemFonts = (): string =>
  [...document.styleSheets]
    .flatMap(({ cssRules }) => [...cssRules])
    .filter((rule) => rule instanceof CSSFontFaceRule && !rule.cssText.includes('url('))
    .map(({ cssText }) => cssText)
    .join('\n')

/** Drawings in the text may go by them. */
const describeVariables = (style: CSSStyleDeclaration): string => {
  const names = Array.from(style).filter((name) => name.startsWith('--'))
  return `:root { ${names.map((name) => `${name}: ${style.getPropertyValue(name)};`).join(' ')} }`
}

const isDrawn = (node: Node): boolean => {
  // Who can't see hears these; nobody sees them.
  if (node instanceof Element && node.classList.contains('katex-mathml')) return false
  if (!(node instanceof HTMLElement)) return true
  // Editors put empty ones behind formulas and pictures.
  if (node instanceof HTMLImageElement && !node.getAttribute('src')) return false
  if ('htmlArtifact' in node.dataset || node.style.display === 'none') return false
  return getComputedStyle(node).display !== 'none'
}

/** Puts the pictures from the disk into the page itself, and answers the function that undoes it. */
export async function inlineLocalImageSources(root: HTMLElement): Promise<() => void> {
  const images = [...(root instanceof HTMLImageElement ? [root] : []), ...root.querySelectorAll('img')]
  const local = images
    .map((image) => ({ image, source: image.currentSrc || image.src }))
    .filter(({ source }) => source.startsWith('file://'))
  const before = local.map(({ image }) => ({
    image,
    src: image.getAttribute('src'),
    srcset: image.getAttribute('srcset'),
  }))

  const loading = new Map<string, Promise<string>>()
  const load = (source: string): Promise<string> => {
    const dataUrl = loading.get(source) ?? getImageBlobFromSource(source).then(blobToDataUrl)
    loading.set(source, dataUrl)
    return dataUrl
  }
  await Promise.all(
    local.map(async ({ image, source }) => {
      image.removeAttribute('srcset')
      try {
        image.src = await load(source)
      } catch (error) {
        logger.warn('Failed to inline local image for capture', { source, error })
      }
    }),
  )

  return () => {
    for (const { image, ...attributes } of before) {
      for (const [name, value] of Object.entries(attributes)) {
        if (value === null) image.removeAttribute(name)
        else image.setAttribute(name, value)
      }
    }
  }
}
