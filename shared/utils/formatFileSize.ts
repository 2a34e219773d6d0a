const UNITS = ['KB', 'MB', 'GB', 'TB']

/** "812 B", "1.5 KB", "24 MB" */
export function formatFileSize(bytes: number): string {
  if (!Number.isFinite(bytes)) return '—'
  if (bytes < 1024) return `${bytes} B`
  const power = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), UNITS.length)
  const size = bytes / 1024 ** power
  return `${size.toFixed(size < 9.95 ? 1 : 0)} ${UNITS[power - 1]}`
}
