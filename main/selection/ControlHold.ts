import type { KeyName } from '@runtime/desktop/selection'

const HOLD_MS = 350

/** Notices when Ctrl is held down for a while and nothing else happens. */
export class ControlHold {
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly onHeld: () => void) {}

  /** Whether Ctrl is down and may still become a hold. */
  get isPending(): boolean {
    return this.timer !== undefined
  }

  press(key: KeyName): void {
    this.cancel()
    if (key !== 'Control') return
    this.timer = setTimeout(() => {
      this.timer = undefined
      this.onHeld()
    }, HOLD_MS)
  }

  cancel = (): void => {
    clearTimeout(this.timer)
    this.timer = undefined
  }
}
