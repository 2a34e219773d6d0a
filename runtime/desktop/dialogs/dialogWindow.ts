import { reportError } from '../../errors'
import type { AppWindow, Rectangle } from '../../types'
import { createWindow } from '../../windows/index'
import { displays } from '../displays'
import { nativeTheme } from '../nativeTheme'
import { dialogPage } from './page/index'

/** What the page draws; `kind` picks the drawing function there. */
export interface DialogContent {
  kind: 'message' | 'files'
  title: string
  options: object
  texts?: object
}

/** What the page may ask of this process while it is open. */
export type DialogHelpers = Record<string, (...args: never[]) => Promise<unknown>>

type Size = Pick<Rectangle, 'width' | 'height'>
type Wish = { kind: 'done'; result: unknown } | { kind: string; id: number; args: never[] }

/** Shows a dialog in a window of its own. Resolves with the page's result, or null when the window was closed. */
export async function runDialog<Result>(
  content: DialogContent,
  helpers: DialogHelpers,
  parent?: AppWindow,
): Promise<Result | null> {
  const theme = nativeTheme.shouldUseDarkColors ? 'dark' : 'light'
  const window = createWindow({
    title: content.title,
    show: false,
    resizable: content.kind === 'files',
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    darkTheme: theme === 'dark',
    backgroundColor: theme === 'dark' ? '#17191c' : '#fbfcfd',
  })
  // Whoever turns to the window behind finds the question first.
  const stopWatching = parent?.on('focus', () => window.focus())
  const closed = new Promise<null>((resolve) => window.once('closed', () => resolve(null)))
  const ask = <Answer>(name: string, ...args: unknown[]) =>
    window.page.executeScript<Answer>(
      `runtimeDialog.${name}(${args.map((arg) => JSON.stringify(arg ?? null)).join()})`,
    )

  const help = async ({ kind, id, args }: Exclude<Wish, { kind: 'done' }>) => {
    const answer = await helpers[kind]!(...args).then(
      (value) => [null, value],
      (error: Error) => [error.message],
    )
    await ask('answer', id, ...answer)
  }

  /** The page asks for folders while it draws itself, so both go on side by side. */
  const converse = async () => {
    await window.page.loadURL(`data:text/html;base64,${Buffer.from(dialogPage).toString('base64')}`)
    const [result] = await Promise.all([answerWishes(), appear()])
    return result
  }

  const appear = async () => {
    const room = await ask<Size>('show', { ...content, theme })
    const place = centred(room, parent)
    window.setBounds(place)
    const frame = await ask<Size>('frame', place)
    window.setBounds(centred({ width: room.width + frame.width, height: room.height + frame.height }, parent))
    window.show()
    window.focus()
  }

  const answerWishes = async () => {
    for (;;) {
      const wish = await ask<Wish>('next')
      if ('result' in wish) return wish.result as Result
      help(wish).catch((error) => {
        if (!window.isDestroyed()) reportError(error, `answering the dialog "${content.title}"`)
      })
    }
  }

  try {
    return await Promise.race([closed, converse()])
  } catch (error) {
    if (window.isDestroyed()) return null
    throw error
  } finally {
    stopWatching?.()
    if (!window.isDestroyed()) window.destroy()
  }
}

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
  const [y, fittingHeight] = fit(middle.y, middle.height, height, workArea.y, workArea.height)
  return { x, y, width: fittingWidth, height: fittingHeight }
}
