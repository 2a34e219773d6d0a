import { flushSync } from 'react-dom'

import type { ScrollAlignment } from '@renderer/components/message/scroll'
import { findVerticalWheelConsumer } from '@renderer/components/message/scroll/wheel'
import { onGrown } from '@renderer/services/drawInterval'

import { type DrawnRows, findRowsBetween, type Rows } from './drawnRows'
import { directionOfKey, isKeyboardScrollIntent } from './keyboard'
import { HeldPlace } from './HeldPlace'
import { layOut } from './layOut'
import { SmoothScroll } from './SmoothScroll'

/** So much is there beyond both edges of the view whatever it costs … */
const LEAST_BEYOND = 600
/** … and so much as soon as the page has time. */
const DRAWN_BEYOND = 1500
/** Where the reader is heading, the page begins early: then it never has to draw much within one frame. */
const DRAWN_AHEAD = 3500
/** Rows go when they are that far away. */
const KEPT_BEYOND = 4000
/** Closer than this counts as at the end; zoomed pages have fractions of pixels. */
const AT_END = 4
/** So long after an input of the user a scroll still counts as theirs. */
const USER_SCROLL_INPUT_WINDOW_MS = 400

/** "following": the end stays in sight while the list grows. "reading": the reader owns the place. */
type Mode = 'following' | 'reading'
type Direction = -1 | 0 | 1

/**
 * Where the reader is: at what stands at the edge of the view. In pixels from the top of its row it would be elsewhere the
 * next time, as the height of what is out of sight is only guessed.
 */
export interface ReadingPlace {
  /** Of the row. */
  key: string
  /** The way from the row to the element: which child, and which of its children … */
  path: readonly number[]
  /** Of the element, below the edge. */
  top: number
}

interface ListViewportOptions {
  /** What is not urgent must not hold up a frame. */
  draw: (rows: DrawnRows, isUrgent: boolean) => void
  /** The reader is away from the end. */
  onAway: (isAway: boolean) => void
  /** After each scroll, and when rows have come. */
  onMove: () => void
  /** What rows say, for copying so many that they can't all be drawn. */
  readText: (from: number, to: number) => string
}

/**
 * Scrolls a list of which only the rows near the view are in the page, in normal flow between empty boxes. The browser
 * holds the reader's line when something above it grows; what it can't hold is put right before it is seen. Nothing here is
 * React state but the drawn rows, so that scrolling draws only what comes into view.
 */
export class ListViewport {
  private scroller: HTMLElement | undefined
  private content!: HTMLElement
  private rows: Rows = { keys: [], heightOf: () => 0 }
  private places = new Map<string, number>()
  private readonly heights = new Map<string, number>()
  private mode: Mode = 'reading'
  private isAway = false
  /** Who asks for the start means that of the whole conversation: older rows come on the way. */
  private isBoundForStart = false
  private held: HeldPlace | undefined
  private noted = { top: 0, height: 0, viewHeight: 0 }
  private input = { at: -Infinity, direction: 0 as Direction, isToStart: false }
  private isPressed = false
  /** Where the last scroll of the user went. */
  private heading: Direction = 0
  private readonly listeners = new Set<() => void>()
  private moveFrame = 0
  /** The rows around a far target are there before the view is. */
  private isDrawingElsewhere = false
  /** For rows that come when the page has time. */
  private isWaiting = false
  private redrawFrame = 0
  private redrawTimer?: ReturnType<typeof setTimeout>
  private readonly smoothScroll = new SmoothScroll((top) => this.scrollTo(top))

  constructor(private readonly options: ListViewportOptions) {}

  // ---- what the component tells ---------------------------------------------------------------------

  /** The measured height of a row. */
  getHeight = (key: string): number | undefined => this.heights.get(key)

  /** Answers the function that ends it. Call it with the first rows drawn. */
  attach(scroller: HTMLElement, content: HTMLElement, place: ReadingPlace | undefined): () => void {
    this.scroller = scroller
    this.content = content
    if (place && this.returnTo(place)) this.setMode('reading')
    else this.goToEnd()
    this.measure()
    this.redraw()

    const observer = new ResizeObserver(this.onResize)
    observer.observe(scroller)
    observer.observe(content)
    const stopFollowing = onGrown(() => {
      if (this.mode === 'following' && !this.isPressed) this.follow()
    })
    const listening = new AbortController()
    const options = { passive: true, signal: listening.signal }
    scroller.addEventListener('scroll', this.onScroll, options)
    scroller.addEventListener('wheel', this.onWheel, options)
    scroller.addEventListener('touchmove', () => this.noteInput(0), options)
    scroller.addEventListener('pointerdown', () => (this.isPressed = true), options)
    for (const end of ['pointerup', 'pointercancel', 'dragend'] as const)
      window.addEventListener(end, this.onRelease, options)
    scroller.addEventListener('keydown', this.onKeyDown, options)
    scroller.addEventListener('copy', this.onCopy, { signal: listening.signal })
    return () => {
      listening.abort()
      stopFollowing()
      observer.disconnect()
      this.smoothScroll.cancel()
      cancelAnimationFrame(this.redrawFrame)
      clearTimeout(this.redrawTimer)
      this.scroller = undefined
    }
  }

  /** The page shows these rows now. Call it before the screen does. */
  afterDraw(rows: Rows): void {
    if (rows.keys !== this.rows.keys) this.places = new Map(rows.keys.map((key, index) => [key, index]))
    this.rows = rows
    this.isWaiting = false
    if (!this.scroller) return
    this.measure()
    if (this.isDrawingElsewhere) return
    if (this.mode === 'following') this.follow()
    // Otherwise the rows that are read would be far from the view, and go.
    else this.stayAtPlace()
    this.redraw()
    this.tellMove()
  }

  // ---- where the reader is ----------------------------------------------------------------------------

  isFollowing = (): boolean => this.mode === 'following'

  /** Undefined at the end. */
  getReadingPlace(): ReadingPlace | undefined {
    return this.mode === 'following' ? undefined : this.held?.place
  }

  goToEnd = (): void => {
    this.smoothScroll.cancel()
    this.setMode('following')
    const { keys } = this.rows
    if (this.scroller && keys.length && !this.findRow(keys.at(-1)!)) this.drawAround(keys.length - 1)
    this.stickToEnd()
  }

  goToStart = (): void => {
    const [first] = this.rows.keys
    if (first === undefined) return
    this.scrollToKey(first)
    this.isBoundForStart = true
  }

  /** Brings a row into sight; false when the list has none with this key. */
  scrollToKey = (key: string, alignment: ScrollAlignment = 'start'): boolean => {
    const index = this.rows.keys.indexOf(key)
    if (index < 0 || !this.scroller) return false
    this.setMode('reading')
    const isNear = this.findRow(key) !== undefined
    if (!isNear) this.drawAround(index)
    this.scrollToElement(this.findRow(key)!, alignment, isNear)
    return true
  }

  /** Has the row in the page, wherever the view is. */
  drawKey = (key: string): boolean => {
    const index = this.rows.keys.indexOf(key)
    if (index < 0 || !this.scroller) return false
    if (!this.findRow(key)) {
      this.setMode('reading')
      this.drawAround(index)
    }
    return true
  }

  /** Calls back when other rows may be in sight, at most once a frame. Answers the function that ends it. */
  onMoved = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /** Of something that is drawn. */
  scrollToElement = (
    element: Pick<Element, 'getBoundingClientRect'>,
    alignment: ScrollAlignment,
    isSmooth = true,
  ): void => {
    const { scroller } = this
    if (!scroller) return
    this.setMode('reading')
    if (element instanceof Element || element instanceof Range) layOut(element)
    const findTarget = () => {
      const row = element.getBoundingClientRect()
      const view = scroller.getBoundingClientRect()
      const start = scroller.scrollTop + row.top - view.top
      const rest = scroller.clientHeight - row.height
      // Of what is higher than the view its beginning is read first.
      return start - (alignment === 'start' || rest < 0 ? 0 : alignment === 'center' ? rest / 2 : rest)
    }
    this.smoothScroll.cancel()
    if (isSmooth) return this.smoothScroll.scrollTo(() => scroller.scrollTop, findTarget)
    this.scrollTo(findTarget())
    flushSync(() => this.redraw())
    // Around the target there are rows of guessed heights.
    this.scrollTo(findTarget())
    this.hold()
  }

  /** The `ref` of whatever lies over the list, so that the wheel turns the list there, too. */
  passWheelOn = (element: HTMLElement | null): (() => void) | undefined => {
    if (!element) return undefined
    const pass = (event: WheelEvent) => {
      const isTaken = findVerticalWheelConsumer(event.target as Element, event.deltaY, element)
      if (event.ctrlKey || isTaken || !this.scroller) return
      // On some screens the browser turns what is below by itself.
      event.preventDefault()
      this.onWheel(event)
      this.scroller.scrollTop += event.deltaY
    }
    element.addEventListener('wheel', pass, { passive: false })
    return () => element.removeEventListener('wheel', pass)
  }

  /** A view is about to change its height under the reader's eyes: it stays where it is. */
  requestReadingControl = (anchor: Element): void => {
    if (!this.scroller) return
    this.setMode('reading')
    this.held = HeldPlace.at(anchor, this.content, this.scroller)
  }

  // ---- what happens to the page -----------------------------------------------------------------------

  private onScroll = (): void => {
    const { scrollTop: top, scrollHeight: height, clientHeight } = this.scroller!
    const moved = top - this.noted.top
    const isSameSize = height === this.noted.height && clientHeight === this.noted.viewHeight
    const isDeliberate = moved !== 0 && this.isDeliberate(moved, isSameSize)
    if (isDeliberate) {
      this.smoothScroll.cancel()
      this.heading = Math.sign(moved) as Direction
    }
    const rest = height - top - clientHeight
    if (this.mode === 'following') {
      if (isDeliberate && moved < 0 && rest > AT_END) this.setMode('reading')
      else if (rest > AT_END && !this.isPressed) this.stickToEnd()
    } else if (isDeliberate && moved > 0 && rest <= AT_END) {
      this.setMode('following')
    }
    if (isDeliberate) this.isBoundForStart = moved < 0 && this.input.isToStart && !this.isPressed
    this.hold()
    flushSync(() => this.redraw())
    this.note()
    this.tellAway()
    this.tellMove()
  }

  private isDeliberate(moved: number, isSameSize: boolean): boolean {
    if (this.isPressed) return true
    const { at, direction } = this.input
    const isRecent = performance.now() - at < USER_SCROLL_INPUT_WINDOW_MS
    if (isRecent && (direction === 0 || direction === Math.sign(moved))) return true
    // The browser moves the list, too: to what gets the focus, or to a word that is looked for.
    return isSameSize && !this.smoothScroll.isAnimating
  }

  private onResize = (): void => {
    if (!this.scroller) return
    if (this.mode === 'following') {
      if (!this.isPressed) this.follow()
    } else if (this.stayAtPlace()) {
      this.hold()
    }
    this.tellAway()
    // Drawing at once would change the height again, and the browser complains about that. Mostly there is nothing to
    // draw: a frame of its own would cost more than the look.
    clearTimeout(this.redrawTimer)
    this.redrawTimer = setTimeout(() => flushSync(() => this.redraw()))
  }

  private onWheel = (event: WheelEvent): void => {
    const { deltaY, ctrlKey, target } = event
    if (ctrlKey || deltaY === 0) return
    const consumer = findVerticalWheelConsumer(target as Element, deltaY, this.scroller)
    if (consumer && consumer !== this.scroller) return
    this.noteInput(Math.sign(deltaY) as Direction)
    if (deltaY < 0 && this.mode === 'following' && this.scroller!.scrollTop > 0) this.setMode('reading')
  }

  private onKeyDown = (event: KeyboardEvent): void => {
    if (isKeyboardScrollIntent(event, this.scroller!))
      this.noteInput(directionOfKey(event), event.key === 'Home')
  }

  /** Whoever marks a text wants it to stand still. */
  private onRelease = (): void => {
    if (!this.isPressed) return
    this.isPressed = false
    if (!this.scroller || this.mode !== 'following') return
    if (this.hasSelection()) this.setMode('reading')
    else this.follow()
  }

  /** The browser copies what is in the page. */
  private onCopy = (event: ClipboardEvent): void => {
    const selected = this.findSelectedRows()
    if (!selected) return
    const [from, to] = selected
    if (to - from > MOST_COPIED_ROWS) {
      event.clipboardData?.setData('text/plain', this.options.readText(from, to))
      event.preventDefault()
      return
    }
    this.drawNow(from, to, true)
    this.redrawFrame = requestAnimationFrame(() => flushSync(() => this.redraw(true)))
  }

  // ---- drawing ----------------------------------------------------------------------------------------

  /** Draws the rows around the view where too few are left, or too many. */
  private redraw(isForced = false): void {
    const { scroller, rows } = this
    if (!scroller || rows.keys.length === 0) return
    const view = scroller.getBoundingClientRect()
    // A row that has grown since the last time would otherwise seem to end far above the view.
    const drawn = this.measure()
    if (drawn.length === 0) return
    const middle = (view.top + view.bottom) / 2
    const distanceOf = ({ top, bottom }: DOMRect) => Math.max(top - middle, middle - bottom, 0)
    const certain = drawn.reduce((best, row) => (distanceOf(row.box) < distanceOf(best.box) ? row : best))

    // Kept rows may stand apart, so neighbours are counted from the one that is nearest.
    const at = drawn.indexOf(certain)
    let first = at
    while (first > 0 && drawn[first - 1]!.index === drawn[first]!.index - 1) first--
    let last = at
    while (last < drawn.length - 1 && drawn[last + 1]!.index === drawn[last]!.index + 1) last++
    const above = view.top - drawn[first]!.box.top
    const below = drawn[last]!.box.bottom - view.bottom
    const isUrgent =
      isForced ||
      (above < LEAST_BEYOND && drawn[first]!.index > 0) ||
      (below < LEAST_BEYOND && drawn[last]!.index < rows.keys.length - 1)
    if (!isUrgent && this.isWaiting) return

    const beyond = (direction: Direction) =>
      isUrgent ? LEAST_BEYOND : direction === this.heading ? DRAWN_AHEAD : DRAWN_BEYOND
    const place = { index: certain.index, top: certain.box.top }
    let [from, to] = findRowsBetween(rows, place, view.top - beyond(-1), view.bottom + beyond(1))
    if (above <= KEPT_BEYOND) from = Math.min(from, drawn[first]!.index)
    if (below <= KEPT_BEYOND) to = Math.max(to, drawn[last]!.index)
    if (from === drawn[first]!.index && to === drawn[last]!.index && !isForced) return
    this.drawRange(from, to, { isUrgent })
  }

  private drawAround(index: number): void {
    const height = this.scroller!.clientHeight
    const range = findRowsBetween(this.rows, { index, top: 0 }, -DRAWN_BEYOND, height + DRAWN_BEYOND)
    this.drawNow(...range)
  }

  /** Whatever the view shows. */
  private drawNow(from: number, to: number, areWhole = false): void {
    this.measure()
    this.isDrawingElsewhere = true
    flushSync(() => this.drawRange(from, to, { areWhole }))
    this.isDrawingElsewhere = false
  }

  private drawRange(from: number, to: number, { isUrgent = true, areWhole = false } = {}): void {
    const { keys } = this.rows
    this.isWaiting = !isUrgent
    const near = keys.slice(from, to + 1)
    const isOpenEnded = to === keys.length - 1
    this.options.draw({ near, isOpenEnded, kept: this.findKeptKeys(), areWhole }, isUrgent)
  }

  private measure() {
    const drawn = this.findDrawnRows()
    for (const { key, box } of drawn) this.heights.set(key, box.height)
    return drawn
  }

  private findDrawnRows() {
    return [...this.content.children].flatMap((element) => {
      const key = (element as HTMLElement).dataset['messageKey']
      const index = key === undefined ? undefined : this.places.get(key)
      return index === undefined ? [] : { key: key!, index, box: element.getBoundingClientRect() }
    })
  }

  private findRow = (key: string): Element | undefined =>
    [...this.content.children].find((element) => (element as HTMLElement).dataset['messageKey'] === key)

  // ---- rows that must not go --------------------------------------------------------------------------

  /**
   * Those with the focus, such as a question that is being edited, and with the ends of what is selected; also where somebody
   * clicked, who may go on to the other end and press Shift there.
   */
  private findKeptKeys(): string[] {
    const selection = getSelection()
    const nodes = [document.activeElement, selection?.anchorNode, selection?.focusNode]
    return nodes.flatMap((node) => this.findKeyOf(node) ?? [])
  }

  private findKeyOf(node: Node | null | undefined): string | undefined {
    let current = node
    while (current && current.parentNode !== this.content) current = current.parentNode
    return (current as HTMLElement | null | undefined)?.dataset?.['messageKey']
  }

  private hasSelection(): boolean {
    const selection = getSelection()
    return Boolean(selection && !selection.isCollapsed && selection.containsNode(this.content, true))
  }

  private findSelectedRows(): [from: number, to: number] | undefined {
    if (!this.hasSelection()) return undefined
    const range = getSelection()!.getRangeAt(0)
    const chosen = this.findDrawnRows().filter(({ key }) => range.intersectsNode(this.findRow(key)!))
    if (chosen.length === 0) return undefined
    // Who selects all means the rows that aren't drawn, too.
    const isSelected = (at: number) => range.isPointInRange(this.content, at)
    const from = isSelected(0) ? 0 : chosen[0]!.index
    const to = isSelected(this.content.childNodes.length) ? this.rows.keys.length - 1 : chosen.at(-1)!.index
    return [from, to]
  }

  // ---- small steps ------------------------------------------------------------------------------------

  private returnTo(place: ReadingPlace): boolean {
    const row = this.findRow(place.key)
    if (!row) return false
    const element = HeldPlace.find(row, place)
    layOut(element)
    const { top } = element.getBoundingClientRect()
    this.scrollTo(this.scroller!.scrollTop + top - this.viewTop - place.top)
    this.hold()
    return true
  }

  private get viewTop(): number {
    return this.scroller!.getBoundingClientRect().top
  }

  private setMode(mode: Mode): void {
    this.mode = mode
    this.isBoundForStart = false
    if (mode === 'reading' && this.scroller) this.hold()
    this.tellAway()
  }

  private tellMove(): void {
    this.options.onMove()
    if (this.listeners.size === 0 || this.moveFrame) return
    this.moveFrame = requestAnimationFrame(() => {
      this.moveFrame = 0
      for (const listener of this.listeners) listener()
    })
  }

  private tellAway(): void {
    if (!this.scroller) return
    const { scrollTop, scrollHeight, clientHeight } = this.scroller
    const isAway = this.mode === 'reading' && scrollHeight - scrollTop - clientHeight > AT_END
    if (isAway === this.isAway) return
    this.isAway = isAway
    this.options.onAway(isAway)
  }

  private hold(): void {
    this.held = HeldPlace.atTop(this.content, this.scroller!)
  }

  /** Stays at the end, unless somebody has just scrolled up and the event of it comes yet. */
  private follow(): void {
    const { scrollTop, scrollHeight, clientHeight } = this.scroller!
    const { top, height, viewHeight } = this.noted
    const isHigher = scrollTop < top - AT_END && scrollHeight >= height && clientHeight === viewHeight
    // The browser, too, goes up when something above has shrunk: then the text stands where it did.
    if (isHigher && Math.abs(this.held?.getDrift() ?? 0) > AT_END) this.setMode('reading')
    else this.stickToEnd()
  }

  /** Puts right what the browser did not hold; false where somebody has scrolled and the event of it comes yet. */
  private stayAtPlace(): boolean {
    const { scrollTop } = this.scroller!
    if (this.smoothScroll.isAnimating) return false
    if (this.isBoundForStart) {
      this.scrollTo(0)
      return true
    }
    if (Math.abs(scrollTop - this.noted.top) > 1) return false
    const drift = this.held?.getDrift() ?? 0
    if (Math.abs(drift) > 1) this.scrollTo(scrollTop + drift)
    return true
  }

  private stickToEnd(): void {
    if (this.scroller) this.scrollTo(this.scroller.scrollHeight)
  }

  private scrollTo(top: number): void {
    this.scroller!.scrollTop = top
    this.note()
  }

  /** What is known already is not the user's doing when its event comes. */
  private note(): void {
    const { scrollTop: top, scrollHeight: height, clientHeight: viewHeight } = this.scroller!
    this.noted = { top, height, viewHeight }
  }

  private noteInput(direction: Direction, isToStart = false): void {
    this.input = { at: performance.now(), direction, isToStart }
  }
}

/** More than that would hold up the page for seconds. */
const MOST_COPIED_ROWS = 400
