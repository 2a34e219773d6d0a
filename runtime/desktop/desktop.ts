import type { Desktop } from '../types'

export const desktop: Desktop = {
  openExternal: async () => {},
  openPath: async () => {},
  showItemInFolder: async () => {},
  trashItem: async () => {},
}
