import { IpcChannel } from '@shared/ipc/IpcChannel'
import { useEffect } from 'react'

interface Request {
  id: string
  script: string
  context: Record<string, unknown>
  timeout: number
}

/** Runs the Python scripts that the main process hands over. The interpreter is loaded for the first of them. */
export function usePythonRuntime(): void {
  useEffect(
    () =>
      window.runtime.ipc.on(
        IpcChannel.Python_ExecutionRequest,
        (_event: object, { id, script, context, timeout }: Request) => {
          void import('./runPython')
            .then(({ runPython }) => runPython(script, context, timeout))
            .catch((error: unknown) => ({ error: String(error) }))
            .then((outcome) =>
              window.runtime.ipc.send(IpcChannel.Python_ExecutionResponse, { id, ...outcome }),
            )
        },
      ),
    [],
  )
}
