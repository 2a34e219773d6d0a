let headless = false

/** A headless run has nobody before it and leaves the desktop alone: no icon, no notice, no keys taken. */
export const isHeadless = (): boolean => headless
export const setHeadless = (on: boolean): void => void (headless = on)
