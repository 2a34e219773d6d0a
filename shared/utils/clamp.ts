/** The value itself, or the nearest of the two limits when it lies outside them. */
export const clamp = (value: number, least: number, most: number): number =>
  Math.max(least, Math.min(value, most))
