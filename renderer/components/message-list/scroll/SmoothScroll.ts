const FRAMES = 18
const easeOut = (progress: number): number => 1 - (1 - progress) ** 3

/** Scrolls step by step to a target that may move meanwhile: a scroll of the browser's own would end where it was. */
export class SmoothScroll {
  private frame = 0

  constructor(private readonly moveTo: (top: number) => void) {}

  get isAnimating(): boolean {
    return this.frame !== 0
  }

  scrollTo(findStart: () => number, findTarget: () => number): void {
    this.cancel()
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return this.moveTo(findTarget())
    const start = findStart()
    let count = 0
    const step = () => {
      const progress = easeOut(++count / FRAMES)
      this.moveTo(count < FRAMES ? start + (findTarget() - start) * progress : findTarget())
      this.frame = count < FRAMES ? requestAnimationFrame(step) : 0
    }
    this.frame = requestAnimationFrame(step)
  }

  cancel(): void {
    cancelAnimationFrame(this.frame)
    this.frame = 0
  }
}
