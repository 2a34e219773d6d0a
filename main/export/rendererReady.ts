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
  // A picture that doesn't come keeps no other from being seen.
  const pictures = Array.from(document.images, (image) => image.decode().catch(() => {}))
  await Promise.race([Promise.all([document.fonts.ready, ...pictures]), wait(timeoutMs)])
  await Promise.race([nextFrame().then(nextFrame), wait(50)])
}
