let isInUse = false
window.addEventListener('compositionstart', () => (isInUse = true), { capture: true })

/** Whether somebody writes with one. It gets only what is typed into a field, not a letter that leads there. */
export const hasInputMethod = (): boolean => isInUse
