import type { Display, Displays } from '../types'

const MADE_UP: Display = {
  id: 'default',
  bounds: { x: 0, y: 0, width: 1920, height: 1080 },
  workArea: { x: 0, y: 0, width: 1920, height: 1080 },
  scaleFactor: 1,
  isPrimary: true,
}

const known: Display[] = [MADE_UP]

/** Asks the system again. `app.start` awaits it once; afterwards `displays` answers at once. */
export async function refreshDisplays(_options: { headless?: boolean } = {}): Promise<void> {}

export const displays: Displays = {
  getAll: () => known,
  getPrimary: () => known[0]!,
  getMatching: () => known[0]!,
}
