/** Limits a value to a range. */
export const clamp = (value: number, least: number, most: number): number =>
  Math.max(least, Math.min(value, most))
