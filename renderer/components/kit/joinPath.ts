/** Appends a relative path to a folder, whichever separators either of them uses. */
export function joinPath(base: string | undefined, relative: string): string {
  const tail = relative.replace(/^[/\\]+/, '')
  if (!base) return tail
  return /[/\\]$/.test(base) ? base + tail : `${base}/${tail}`
}
