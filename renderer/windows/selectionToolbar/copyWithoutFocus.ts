/** Writes into the clipboard. The newer way wants the window to have the keyboard, which this one never takes. */
export function copyWithoutFocus(text: string): boolean {
  const write = (event: ClipboardEvent) => {
    event.preventDefault()
    event.clipboardData?.setData('text/plain', text)
  }
  document.addEventListener('copy', write, { once: true })
  const isCopied = text !== '' && document.execCommand('copy')
  document.removeEventListener('copy', write)
  return isCopied
}
