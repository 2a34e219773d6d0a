import { randomUUID } from 'node:crypto'

import { IpcChannel } from '@shared/ipc/IpcChannel'

import { application } from '../../core/application'
import { BaseService, Injectable } from '../../core/lifecycle'
import { WindowType } from '../windows/windowTypes'

const DEFAULT_TIMEOUT_MS = 60_000
/** The page ends a late script itself and says so; this is for a page that says nothing. */
const GRACE_MS = 5000

interface Response {
  id: string
  result?: string
  error?: string
}

/** Runs Python in the page of the main window, which has an interpreter for it. */
@Injectable('PythonService')
export class PythonService extends BaseService {
  private readonly pending = new Map<string, (response: Omit<Response, 'id'>) => void>()

  protected override onInit(): void {
    this.ipcOn(IpcChannel.Python_ExecutionResponse, (_event, response: Response) =>
      this.pending.get(response.id)?.(response),
    )
  }

  protected override onStop(): void {
    for (const settle of this.pending.values()) settle({ error: 'PythonService is stopping' })
  }

  /** The text that the script prints; `context` holds the variables that it finds. */
  executeScript(
    script: string,
    context: Record<string, unknown> = {},
    timeout = DEFAULT_TIMEOUT_MS,
  ): Promise<string> {
    const windows = application.get('WindowManager')
    return new Promise((resolve, reject) => {
      if (windows.getWindowsByType(WindowType.Main).length === 0) throw new Error('Main window not found')
      const id = randomUUID()
      const timer = setTimeout(() => settle({ error: 'Python execution timed out' }), timeout + GRACE_MS)
      const settle = ({ result = '', error }: Omit<Response, 'id'>) => {
        clearTimeout(timer)
        this.pending.delete(id)
        if (error) reject(new Error(error))
        else resolve(result)
      }
      this.pending.set(id, settle)
      const request = { id, script, context, timeout }
      windows.broadcastToType(WindowType.Main, IpcChannel.Python_ExecutionRequest, request)
    })
  }
}
