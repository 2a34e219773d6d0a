import { clamp } from '@shared/utils/clamp'
import { type RefObject, useEffect, useMemo } from 'react'

import { copyImage, ImagePreviewService } from '@renderer/components/image-preview'
import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { svgToPngBlob, svgToSvgBlob, toStandaloneSvg } from '@renderer/services/images'
import { telling } from '@renderer/services/tellFailure'

import { download } from './download'

export interface ImageTools {
  /** By so many pixels; with `absolute` to that place. */
  pan: (dx: number, dy: number, absolute?: boolean) => void
  /** By so much; with `absolute` to that scale. */
  zoom: (delta: number, absolute?: boolean) => void
  /** Answers whether the picture is on the clipboard. */
  copy: () => Promise<boolean>
  download: (format: 'svg' | 'png') => Promise<boolean>
  /** Shows the picture over the whole window. */
  dialog: () => Promise<boolean>
}

interface ImageToolsOptions {
  /** Finds the picture in the container, or in what the container isolates. */
  imgSelector: string
  /** Begins the names of saved files. */
  prefix: string
  enableDrag?: boolean
  enableWheelZoom?: boolean
}

interface Place {
  x: number
  y: number
  scale: number
}

const START: Place = { x: 0, y: 0, scale: 1 }
const [LEAST_SCALE, MOST_SCALE] = [0.1, 10]
/** So much of a picture stays in sight, however far it is moved. */
const REST = 40

const fileNameOf = (prefix: string, format: string): string => `${prefix}_${Date.now()}.${format}`

/** What can be done with a drawn picture. */
export function useImageTools(
  container: RefObject<HTMLElement | null>,
  { imgSelector, prefix, enableDrag, enableWheelZoom }: ImageToolsOptions,
): ImageTools {
  const { tools, move, placeOf } = useMemo(() => {
    /** A picture that is drawn anew begins at its start. */
    const places = new WeakMap<Element, Place>()
    const find = () => {
      const host = container.current
      return host && (host.shadowRoot ?? host).querySelector<SVGElement>(imgSelector)
    }
    const need = () => {
      const picture = find()
      if (!picture) throw new Error('There is no picture')
      return picture
    }
    const placeOf = () => places.get(find() ?? document.body) ?? START
    const move = (next: Place) => {
      const [picture, host] = [find(), container.current]
      if (!picture || !host) return
      const scale = clamp(next.scale, LEAST_SCALE, MOST_SCALE)
      const reach = (side: number, room: number) => Math.max(0, (side * scale + room) / 2 - REST)
      const [maxX, maxY] = [
        reach(picture.clientWidth, host.clientWidth),
        reach(picture.clientHeight, host.clientHeight),
      ]
      const place = { scale, x: clamp(next.x, -maxX, maxX), y: clamp(next.y, -maxY, maxY) }
      places.set(picture, place)
      picture.style.transform = `translate(${place.x}px, ${place.y}px) scale(${place.scale})`
    }
    const tools: ImageTools = {
      pan: (dx, dy, absolute) => {
        const place = placeOf()
        move({ ...place, x: absolute ? dx : place.x + dx, y: absolute ? dy : place.y + dy })
      },
      zoom: (delta, absolute) => {
        const place = placeOf()
        move({ ...place, scale: absolute ? delta : place.scale + delta })
      },
      copy: () => copyImage(() => svgToPngBlob(toStandaloneSvg(need(), backgroundOf(need())))),
      download: telling(async (format) => {
        const picture = need()
        const blob =
          format === 'svg'
            ? svgToSvgBlob(toStandaloneSvg(picture))
            : await svgToPngBlob(toStandaloneSvg(picture, backgroundOf(picture)))
        const url = URL.createObjectURL(blob)
        try {
          if (await download(url, fileNameOf(prefix, format)))
            toast.success(i18n.t('message.download.success'))
        } finally {
          URL.revokeObjectURL(url)
        }
      }, 'message.download.failed'),
      dialog: telling(async () => {
        const picture = need()
        await ImagePreviewService.show(toStandaloneSvg(picture, backgroundOf(picture)), { format: 'svg' })
      }, 'files.preview.error'),
    }
    return { tools, move, placeOf }
  }, [container, imgSelector, prefix])

  useEffect(() => {
    const host = container.current
    if (!host) return
    const listening = new AbortController()
    const { signal } = listening
    if (enableDrag) {
      let grip: { x: number; y: number } | undefined
      host.addEventListener(
        'pointerdown',
        (event) => {
          if (event.button !== 0 || event.composedPath().some((at) => at instanceof SVGAElement)) return
          const place = placeOf()
          grip = { x: event.clientX - place.x, y: event.clientY - place.y }
          host.setPointerCapture(event.pointerId)
          event.preventDefault()
        },
        { signal },
      )
      host.addEventListener(
        'pointermove',
        (event) => {
          if (grip) move({ ...placeOf(), x: event.clientX - grip.x, y: event.clientY - grip.y })
        },
        { signal },
      )
      for (const end of ['pointerup', 'pointercancel'] as const) {
        host.addEventListener(end, () => void (grip = undefined), { signal })
      }
    }
    if (enableWheelZoom) {
      host.addEventListener(
        'wheel',
        (event) => {
          // A plain turn of the wheel scrolls the page that the picture stands in. Pinching counts as held.
          if (!event.ctrlKey && !event.metaKey) return
          event.preventDefault()
          const place = placeOf()
          move({ ...place, scale: place.scale * Math.exp(-event.deltaY / 400) })
        },
        { signal, passive: false },
      )
    }
    return () => listening.abort()
  }, [container, enableDrag, enableWheelZoom, move, placeOf])

  return tools
}

/** What the picture is seen on: light lines would be lost on a white page. */
function backgroundOf(picture: Element): string | undefined {
  for (let at: Element | null = picture; at; at = at.parentElement ?? hostOf(at)) {
    const { backgroundColor } = getComputedStyle(at)
    if (!/^transparent$|, 0\)$|\/ 0\)$/.test(backgroundColor)) return backgroundColor
  }
  return undefined
}

function hostOf(element: Element): Element | null {
  const root = element.getRootNode()
  return root instanceof ShadowRoot ? root.host : null
}
