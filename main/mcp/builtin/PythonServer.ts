import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { ErrorCode } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { clamp } from '@shared/utils/clamp'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { createToolServer, defineTool, RequestError, UnknownToolError } from '../../ai/tools/toolServer'
import { application } from '../../core/application'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('Mcp:Python')

const DEFAULT_TIMEOUT_MS = 60_000
const MIN_TIMEOUT_MS = 1000
const MAX_TIMEOUT_MS = 600_000

const PythonExecuteArgsSchema = z.object({
  code: z.string().describe('The Python code to execute'),
  context: z
    .record(z.string(), z.unknown())
    .optional()
    .describe('Optional context variables to pass to the Python execution environment'),
  timeout: z.number().default(DEFAULT_TIMEOUT_MS).describe('Timeout in milliseconds (default: 60000)'),
})

const pythonExecute = defineTool({
  name: 'python_execute',
  description: `Execute Python code in a sandboxed Pyodide environment, with most of the Python standard library and, where they can be downloaded, scientific packages. Print what you want to know.
The code runs with Python 3.12.
Dependencies may be declared with PEP 723 inline script metadata:

# /// script
# dependencies = ["pydantic"]
# ///
print("python code here")`,
  input: PythonExecuteArgsSchema,
  call: ({ code, context, timeout }) => {
    const patience = clamp(timeout, MIN_TIMEOUT_MS, MAX_TIMEOUT_MS)
    logger.debug('Executing Python code', { length: code.length, timeout: patience })
    return application.get('PythonService').executeScript(code, context, patience)
  },
})

/** Runs what models have written in Python, in a page of the main window. */
export class PythonServer {
  readonly server: Server = createToolServer('python-server', [pythonExecute], { version: '1.0.0', fail })
}

function fail(error: unknown, tool: string): never {
  if (error instanceof UnknownToolError) {
    throw new RequestError(ErrorCode.MethodNotFound, `Tool ${tool} not found`)
  }
  const message = getErrorMessage(error)
  logger.error(`Python execution error: ${message}`)
  throw new RequestError(ErrorCode.InternalError, `Python execution failed: ${message}`)
}
