const UNITS = ['B', 'KB', 'MB', 'GB']

/** "999 B", "1.5 KB", "10 KB" */
export function formatBytes(bytes: number): string {
  if (bytes === 0) return '0 B'
  const power = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), UNITS.length - 1)
  const size = bytes / 1024 ** power
  return `${size.toFixed(size >= 10 || power === 0 ? 0 : 1)} ${UNITS[power]}`
}
