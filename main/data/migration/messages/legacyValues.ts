/** How the earlier generation has written times: as ISO texts, or in milliseconds since 1970. */
export function readTime(value: unknown): number | undefined {
  const time = typeof value === 'string' ? Number(value) || Date.parse(value) : value
  return typeof time === 'number' && Number.isFinite(time) && time > 0 ? Math.round(time) : undefined
}
