/** The extension with its dot, or "" when the name has none; a leading dot begins a name, not an extension. */
export function getFileExtensionFromName(fileName: string): string {
  const name = fileName.slice(Math.max(fileName.lastIndexOf('/'), fileName.lastIndexOf('\\')) + 1)
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot) : ''
}
