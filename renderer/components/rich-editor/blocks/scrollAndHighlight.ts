import { loggerService } from '@renderer/services/LoggerService'

import { scrollToBlock } from './scrollToBlock'

const logger = loggerService.withContext('RichEditor')

const AFTER_SCROLL_MS = 150
const [BEGIN_MS, NO_SCROLL_MS] = [50, 200]

/** Brings a block to the top and then flashes it, also when nothing had to be scrolled. */
export function scrollAndHighlight(element: HTMLElement, container: HTMLElement): void {
  scrollToBlock(element, container)
  const listening = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  const finish = () => {
    listening.abort()
    clearTimeout(timer)
    requestAnimationFrame(() => createHighlightOverlay(element, container))
  }
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(finish, AFTER_SCROLL_MS)
  }
  container.addEventListener('scroll', wait, { signal: listening.signal })
  setTimeout(() => {
    const start = container.scrollTop
    setTimeout(() => {
      if (!listening.signal.aborted && Math.abs(container.scrollTop - start) < 1) finish()
    }, NO_SCROLL_MS)
  }, BEGIN_MS)
}

/** Above the text, so that the editor doesn't take it for a change. */
function createHighlightOverlay(element: HTMLElement, container: HTMLElement): void {
  try {
    document.querySelector('body > .highlight-overlay')?.remove()
    const overlay = document.createElement('div')
    overlay.className = 'highlight-overlay animation-locate-highlight'
    Object.assign(overlay.style, { position: 'fixed', pointerEvents: 'none', zIndex: '9999' })
    const toolbar = element.closest('.rich-editor-wrapper')?.querySelector('[class*=ToolbarWrapper]')
    const place = () => {
      const { left, top, width, height, bottom } = element.getBoundingClientRect()
      const frame = container.getBoundingClientRect()
      const isHidden =
        top < (toolbar?.getBoundingClientRect().bottom ?? frame.top) - 1 || bottom > frame.bottom + height
      Object.assign(overlay.style, {
        left: `${left}px`,
        top: `${top}px`,
        width: `${width}px`,
        height: `${height}px`,
        visibility: isHidden ? 'hidden' : 'visible',
      })
    }
    place()
    const following = new AbortController()
    container.addEventListener('scroll', place, { signal: following.signal })
    overlay.addEventListener('animationend', () => {
      following.abort()
      overlay.remove()
    })
    document.body.append(overlay)
  } catch (error) {
    logger.error('Failed to create highlight overlay:', error as Error)
  }
}
