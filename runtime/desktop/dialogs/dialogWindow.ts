import { setTimeout as delay } from 'node:timers/promises'

import { reportError } from '../../errors'
import type { AppWindow, Rectangle } from '../../types'
import { createWindow, getZoomFactor } from '../../windows/index'
import { BLANK } from '../../windows/page'
import { displays } from '../displays'
import { nativeTheme } from '../nativeTheme'
import { describeDialogPage } from './page/index'
import { texts } from './texts'

/** What the page draws; `kind` picks the drawing function there. */
export interface DialogContent {
  kind: 'message' | 'files'
  title: string
  options: object
  texts?: object
}

/** What the page may ask of this process while it is open. */
type DialogHelpers = Record<string, (...args: never[]) => Promise<unknown>>

type Size = Pick<Rectangle, 'width' | 'height'>
type Wish = { kind: 'done'; result: unknown } | { kind: string; id: number; args: never[] }

let readIcon = () => 'data:,'

/** What the desktop shows for dialogs, as an address with the picture in it. */
export const setIcon = (read: () => string): void => void (readIcon = read)

const openDialogs = new Map<AppWindow, AppWindow>()

/** Another program's window may have come between the two. */
export function focusDialogOf(parent: AppWindow): void {
  const dialog = openDialogs.get(parent)
  // One that is still being drawn comes to the front by itself.
  if (dialog?.isVisible()) dialog.focus()
}

/** Shows a dialog in a window of its own. Resolves with the page's result, or null when the window was closed. */
export async function runDialog<Result>(
  content: DialogContent,
  helpers: DialogHelpers,
  parent?: AppWindow,
  signal?: AbortSignal,
): Promise<Result | null> {
  if (signal?.aborted) return null
  const isDark = nativeTheme.shouldUseDarkColors
  const window = createWindow({
    title: content.title,
    show: false,
    // There the two are one window.
    skipTaskbar: parent !== undefined,
    // A click on the parent, as the second of a double click, would cover it.
    parent,
    backgroundColor: isDark ? '#17191c' : '#fbfcfd',
  })
  // Whoever went on working behind the dialog would have its answer where nobody looks any more.
  if (parent) openDialogs.set(parent, window)
  parent?.setEnabled(false)
  const closed = new Promise<null>((resolve) => window.once('closed', () => resolve(null)))
  const close = () => window.destroy()
  signal?.addEventListener('abort', close)
  // Focusing the parent focuses the dialog; closing the parent closes it.
  const stops = [parent?.on('focus', () => window.focus()), parent?.on('closed', close)]

  const converse = async () => {
    await writePage(window)
    // The page asks for folders while it draws itself, so both go on side by side.
    const [result] = await Promise.all([
      answerWishes(window, helpers),
      appear(
        window,
        {
          ...content,
          language: texts.language,
          theme: isDark ? 'dark' : 'light',
          zoom: getZoomFactor(),
        },
        parent,
      ),
    ])
    return result as Result
  }

  try {
    return await Promise.race([closed, converse()])
  } catch (error) {
    if (window.isDestroyed()) return null
    throw error
  } finally {
    for (const stop of stops) stop?.()
    signal?.removeEventListener('abort', close)
    if (parent && openDialogs.get(parent) === window) {
      openDialogs.delete(parent)
      if (!parent.isDestroyed()) parent.setEnabled(true)
      // Not every desktop goes back to it by itself.
      if (parent.isVisible() && !parent.isMinimized()) parent.focus()
    }
    window.destroy()
  }
}

/** A new window begins with an empty page; ours is written into it, which is sooner there than any address. */
async function writePage(window: AppWindow): Promise<void> {
  const emptyPageIsThere = `location.href === ${JSON.stringify(BLANK)} && document.readyState === 'complete'`
  const isReady = () =>
    window.page.executeScript<boolean>(emptyPageIsThere).catch((error) => {
      if (window.isDestroyed()) throw error
      return false // The question came at the moment in which the page took its place.
    })
  while (!(await isReady())) await delay(5)
  const page = JSON.stringify(describeDialogPage(readIcon()))
  await window.page.executeScript(`document.write(${page}), document.close()`)
}

function ask<Answer>({ page }: AppWindow, name: string, ...args: unknown[]): Promise<Answer> {
  const list = args.map((arg) => JSON.stringify(arg ?? null)).join()
  return page.executeScript<Answer>(`runtimeDialog.${name}(${list})`)
}

async function appear(window: AppWindow, content: object, parent?: AppWindow): Promise<void> {
  const room = await ask<Size>(window, 'show', content)
  const place = centred(room, parent)
  window.setBounds(place)
  const frame = await ask<Size>(window, 'frame', place)
  window.setBounds(centred({ width: room.width + frame.width, height: room.height + frame.height }, parent))
  window.show()
  window.focus()
}

/** Until the page has its result. */
async function answerWishes(window: AppWindow, helpers: DialogHelpers): Promise<unknown> {
  for (;;) {
    const wish = await ask<Wish>(window, 'next')
    if ('result' in wish) return wish.result
    help(window, helpers, wish).catch((error) => {
      if (!window.isDestroyed()) reportError(error, 'answering a dialog')
    })
  }
}

async function help(
  window: AppWindow,
  helpers: DialogHelpers,
  { kind, id, args }: Exclude<Wish, { kind: 'done' }>,
): Promise<void> {
  const answer = await helpers[kind]!(...args).then(
    (value) => [null, value],
    (error: Error) => [error.message],
  )
  await ask(window, 'answer', id, ...answer)
}

/** Where the browser leaves its frame out of the bounds, the title bar would stand above the display. */
const TITLE_BAR = 40

/** In the middle of its parent, else of the first display, and never larger than the display. */
function centred({ width, height }: Size, parent?: AppWindow): Rectangle {
  const around = parent && !parent.isDestroyed() && parent.isVisible() ? parent.getBounds() : null
  const { workArea } = around ? displays.getMatching(around) : displays.getPrimary()
  const middle = around ?? workArea
  const fit = (start: number, length: number, wanted: number, from: number, space: number) => {
    const size = Math.min(wanted, space)
    return [
      Math.round(Math.min(Math.max(start + (length - size) / 2, from), from + space - size)),
      size,
    ] as const
  }
  const [x, fittingWidth] = fit(middle.x, middle.width, width, workArea.x, workArea.width)
  const [y, fittingHeight] = fit(
    middle.y,
    middle.height,
    height,
    workArea.y + TITLE_BAR,
    workArea.height - TITLE_BAR,
  )
  return { x, y, width: fittingWidth, height: fittingHeight }
}
