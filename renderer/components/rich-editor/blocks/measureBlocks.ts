/**
 * Blocks out of sight have no height of their own until they are drawn once, so that a way through them would end somewhere
 * else. The browser remembers what it measures here, and the reader stays at the same words.
 */
export async function measureBlocks(container: HTMLElement): Promise<void> {
  const { top } = container.getBoundingClientRect()
  const blocks = container.querySelectorAll('.ProseMirror > *')
  const read = Array.from(blocks).find((block) => block.getBoundingClientRect().bottom > top)
  const before = read?.getBoundingClientRect().top
  container.classList.add('is-measuring')
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  container.classList.remove('is-measuring')
  if (read) container.scrollBy({ top: read.getBoundingClientRect().top - before!, behavior: 'instant' })
}
