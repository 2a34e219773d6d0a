/** Fonts and pictures get so long; then the page is printed as it stands. */
export const PRINT_RENDER_READY_TIMEOUT_MS = 15_000

/** Its promise settles when the page can be printed. */
export const buildRendererReadyScript = (): string =>
  `(${String(untilReady)})(${PRINT_RENDER_READY_TIMEOUT_MS})`

/** Runs in the page. */
async function untilReady(timeoutMs: number): Promise<void> {
  const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
  const nextFrame = () => new Promise<unknown>((resolve) => requestAnimationFrame(resolve))
  for (const hidden of document.querySelectorAll('details')) hidden.open = true
  // On paper everybody can tick them.
  for (const box of document.querySelectorAll('input')) box.disabled = false
  // A picture that doesn't come keeps no other from being seen.
  const pictures = Array.from(document.images, (image) => image.decode().catch(() => {}))
  await Promise.race([Promise.all([document.fonts.ready, ...pictures]), wait(timeoutMs)])
  for (const table of document.querySelectorAll('table')) {
    // The page is a little narrower on paper.
    const room = 0.98 * table.offsetWidth
    table.dataset.words = 'whole'
    table.style.width = 'min-content'
    for (let size = 100; table.offsetWidth > room && size > 50;) table.style.fontSize = `${(size -= 5)}%`
    // Words that are too long even so, such as addresses, are broken instead.
    if (table.offsetWidth > room) {
      delete table.dataset.words
      table.style.fontSize = ''
    }
    table.style.width = ''
  }
  await Promise.race([nextFrame().then(nextFrame), wait(50)])
}
