import { displays, type AppWindow, type Rectangle } from '@runtime'
import type { SelectedText } from '@runtime/desktop/selection'

import { application } from '../core/application'
import { WindowType } from '../services/windows/windowTypes'
import { anchorOf, calculateToolbarPosition } from './placement'

/** What the page leaves free around the bar, from the left and on, and how round the bar's corners are. */
const MARGINS: [number, number, number, number] = [3, 2, 3, 5]
const RADIUS = 10

type Place = Pick<SelectedText, 'from' | 'to'>

/** The small window with the actions. It lives as long as the selection is watched, and mostly hides. */
export class Toolbar {
  private readonly windows = application.get('WindowManager')
  private id: string | undefined
  /** Known once the page has drawn itself. */
  private size: { width: number; height: number } | undefined
  private waiting: Place | undefined

  constructor(private readonly onVisibilityChange: () => void) {}

  get isVisible(): boolean {
    return this.window?.isVisible() ?? false
  }

  get bounds(): Rectangle | undefined {
    return this.window?.getBounds()
  }

  open(): void {
    if (this.window) return
    this.size = undefined
    this.id = this.windows.open(WindowType.SelectionToolbar)
    const { id } = this
    for (const event of ['show', 'hide'] as const) {
      this.window!.on(event, () => {
        application.get('IpcApiService').send(id, 'selection.toolbar_visibility_change', event === 'show')
        this.onVisibilityChange()
      })
    }
  }

  /** Comes beside the selected text, as soon as its page is there. */
  show(place: Place): void {
    this.open()
    this.waiting = place
    if (!this.size) return
    this.waiting = undefined
    const { point, orientation } = anchorOf(place)
    const { workArea } = displays.getMatching({ ...place.to, width: 1, height: 1 })
    const position = calculateToolbarPosition(point, orientation, this.size, workArea)
    this.window!.setBounds({ ...position, ...this.size })
    this.window!.showInactive()
    this.shape()
  }

  hide = (): void => {
    this.waiting = undefined
    this.window?.hide()
  }

  /** The page says how large it is; all pages are zoomed alike. */
  resize({ width, height }: { width: number; height: number }): void {
    const zoom = application.get('PreferenceService').get('app.zoom_factor')
    this.size = { width: Math.ceil(width * zoom), height: Math.ceil(height * zoom) }
    if (this.waiting) this.show(this.waiting)
    else if (this.isVisible) {
      this.window!.setBounds(this.size)
      this.shape()
    }
  }

  private shape(): void {
    const zoom = application.get('PreferenceService').get('app.zoom_factor')
    const { width, height } = this.size!
    const [left, top, right, bottom] = MARGINS.map((margin) => margin * zoom) as typeof MARGINS
    const part = { x: left, y: top, width: width - left - right, height: height - top - bottom }
    this.window!.setShape(part, RADIUS * zoom)
  }

  contains({ x, y }: { x: number; y: number }): boolean {
    const { bounds } = this
    return bounds !== undefined && isInside({ x, y }, bounds)
  }

  close(): void {
    this.waiting = undefined
    if (this.id) this.windows.destroy(this.id)
    this.id = undefined
  }

  private get window(): AppWindow | undefined {
    return this.id === undefined ? undefined : this.windows.getWindow(this.id)
  }
}

export const isInside = (point: { x: number; y: number }, { x, y, width, height }: Rectangle): boolean =>
  point.x >= x && point.x < x + width && point.y >= y && point.y < y + height
