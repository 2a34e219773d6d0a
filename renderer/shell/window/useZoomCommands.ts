import { useCommandHandler } from '@renderer/command'
import { ipcApi } from '@renderer/services/ipcApi'

/** Zooming counts for all windows, so the main process does it. */
export function useZoomCommands(): void {
  useCommandHandler('app.zoom.in', () => ipcApi.request('window.zoom', 'in'))
  useCommandHandler('app.zoom.out', () => ipcApi.request('window.zoom', 'out'))
  useCommandHandler('app.zoom.reset', () => ipcApi.request('window.zoom', 'reset'))
}
