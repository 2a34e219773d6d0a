import { type RefObject, startTransition, useLayoutEffect, useMemo, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'
import { keepPlaceAtTheEnd } from '@renderer/services/lastPlaces'

import { type DrawnRows, layOutRows, type Segment } from './drawnRows'
import { ListViewport, type ReadingPlace } from './ListViewport'

interface ListViewportInput {
  scroller: RefObject<HTMLElement | null>
  /** Holds the rows, each with `data-message-key`, and nothing else that has one. */
  content: RefObject<HTMLElement | null>
  /** The same list while no row comes or goes. */
  keys: readonly string[]
  /** For a row that was never drawn. */
  guessHeight: (index: number) => number
  /** Where the reader left the list; absent: they come to its end. */
  findPlace: () => ReadingPlace | undefined
  keepPlace: (place: ReadingPlace | undefined) => void
  /** After each scroll, and when rows have come. */
  onMove: (viewport: ListViewport) => void
  readText: (from: number, to: number) => string
}

const ROWS_AROUND_PLACE = 6

/** A list of rows of any height and number, of which those near the view are drawn. */
export function useListViewport(input: ListViewportInput): {
  viewport: ListViewport
  segments: readonly Segment[]
  isAway: boolean
  areWhole: boolean
} {
  const { scroller, content, keys, guessHeight } = input
  const latest = useLatest(input)
  const [isAway, setIsAway] = useState(false)
  const [drawn, setDrawn] = useState<DrawnRows>(() => drawFirst(keys, input.findPlace()))
  const [viewport] = useState(() => {
    const created: ListViewport = new ListViewport({
      draw: (rows, isUrgent) => (isUrgent ? setDrawn(rows) : startTransition(() => setDrawn(rows))),
      onAway: setIsAway,
      onMove: () => latest.current.onMove(created),
      readText: (from, to) => latest.current.readText(from, to),
    })
    return created
  })
  const rows = useMemo(
    () => ({
      keys,
      heightOf: (index: number) => viewport.getHeight(keys[index]!) ?? guessHeight(index),
    }),
    [keys, guessHeight, viewport],
  )
  const segments = useMemo(() => layOutRows(rows, drawn), [rows, drawn])

  useLayoutEffect(() => viewport.afterDraw(rows), [viewport, rows, drawn])
  useLayoutEffect(() => {
    const { findPlace, keepPlace } = latest.current
    const detach = viewport.attach(scroller.current!, content.current!, findPlace())
    const end = keepPlaceAtTheEnd(() => keepPlace(viewport.getReadingPlace()))
    return () => {
      end()
      detach()
    }
  }, [viewport, scroller, content, latest])
  return { viewport, segments, isAway, areWhole: drawn.areWhole === true }
}

function drawFirst(keys: readonly string[], place: ReadingPlace | undefined): DrawnRows {
  const at = place ? keys.indexOf(place.key) : -1
  if (at < 0) return { near: [], isOpenEnded: true, kept: [] }
  const near = keys.slice(Math.max(0, at - 2), at + ROWS_AROUND_PLACE)
  return { near, isOpenEnded: false, kept: [] }
}
