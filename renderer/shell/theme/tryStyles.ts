import i18n from '@renderer/i18n'

import { STYLE_ID } from './useCustomCss'

const PATIENCE_MS = 15_000

/** Its styles are its own: those that are tried may hide everything else. */
const LOOK = `
  :host { all: initial !important; position: fixed !important; inset: auto 0 24px !important; z-index: 2147483647 !important;
    display: flex !important; justify-content: center !important; pointer-events: none !important }
  div { display: flex; align-items: center; gap: 8px; max-width: 90vw; padding: 12px 16px; border: 1px solid GrayText;
    border-radius: 12px; background: Canvas; color: CanvasText; font: 14px system-ui, sans-serif; pointer-events: auto }
  span { margin-right: 8px }
  button { padding: 6px 12px; border: 1px solid GrayText; border-radius: 8px; background: Canvas; color: CanvasText; font: inherit }
  button:last-child { border-color: CanvasText; background: CanvasText; color: Canvas }`

/**
 * Shows the window in other styles, and asks whether they may stay. Without an answer they go again: a rule too many can
 * leave nothing to press.
 */
export async function tryStyles(css: string): Promise<boolean> {
  const before = document.getElementById(STYLE_ID)
  const style = document.createElement('style')
  style.textContent = css
  document.head.append(style)
  before?.remove()

  const answer = Promise.withResolvers<boolean>()
  const host = document.createElement('aside')
  const room = host.attachShadow({ mode: 'open' })
  const box = document.createElement('div')
  box.setAttribute('role', 'alertdialog')
  box.setAttribute('aria-label', i18n.t('settings.appearance.css_keep_question'))
  box.style.colorScheme = document.documentElement.classList.contains('dark') ? 'dark' : 'light'
  const words = document.createElement('span')
  words.textContent = i18n.t('settings.appearance.css_keep_question')
  const button = (text: string, isKept: boolean) => {
    const element = document.createElement('button')
    element.textContent = text
    element.addEventListener('click', () => answer.resolve(isKept))
    return element
  }
  box.append(
    words,
    button(i18n.t('settings.appearance.css_discard'), false),
    button(i18n.t('settings.appearance.css_keep'), true),
  )
  const look = document.createElement('style')
  look.textContent = LOOK
  room.append(look, box)
  // Beside the body, which may be hidden.
  document.documentElement.append(host)
  const timer = setTimeout(() => answer.resolve(false), PATIENCE_MS)
  const isKept = await answer.promise
  clearTimeout(timer)
  host.remove()
  if (before) document.head.append(before)
  style.remove()
  return isKept
}
