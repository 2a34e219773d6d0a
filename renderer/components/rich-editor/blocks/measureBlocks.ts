/**
 * Blocks out of sight have no height of their own until they are drawn once, so that a way through them would end somewhere
 * else. The browser remembers what it measures here.
 */
export async function measureBlocks(container: HTMLElement): Promise<void> {
  container.classList.add('is-measuring')
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  container.classList.remove('is-measuring')
}
