import { mainProcessCommands } from '@shared/command'
import { useEffect } from 'react'

import { useCommandRuntime } from '@renderer/command'
import { ipcApi } from '@renderer/services/ipcApi'

/** Hands the commands of the main process to it, for keys that were pressed in a page. */
export function useMainProcessCommands(): void {
  const runtime = useCommandRuntime()
  useEffect(() => {
    const stops = mainProcessCommands
      // In a page it could only hide the window, and where the desktop has no such keys nothing brought it back.
      .filter((command) => command !== 'app.window.show')
      .map((command) => runtime.registerHandler(command, () => ipcApi.request('command.execute', command)))
    return () => stops.forEach((stop) => stop())
  }, [runtime])
}
