const QUIET_MS = 400
const PATIENCE_MS = 15_000

/** Resolves when pictures are loaded and diagrams and colours are drawn: when nothing changes for a while. */
export async function untilDrawn(element: HTMLElement): Promise<void> {
  const end = performance.now() + PATIENCE_MS
  await document.fonts.ready
  await new Promise<void>((resolve) => {
    let lastChange = performance.now()
    const observer = new MutationObserver(() => (lastChange = performance.now()))
    observer.observe(element, { childList: true, subtree: true, characterData: true })
    const timer = setInterval(() => {
      const now = performance.now()
      const isLoading = [...element.querySelectorAll('img')].some(({ complete }) => !complete)
      // Nothing changes while a diagram is worked out. In a closed section none is.
      const isDrawing = [...element.querySelectorAll('.image-preview-layout[aria-busy=true]')].some((part) =>
        part.checkVisibility(),
      )
      if (now < end && (isLoading || isDrawing || now - lastChange < QUIET_MS)) return
      clearInterval(timer)
      observer.disconnect()
      resolve()
    }, QUIET_MS / 4)
  })
}
