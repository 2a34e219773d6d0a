import { loadPyodide } from 'pyodide'
import 'pyodide/pyodide.asm.js'

/** Where the interpreter finds its parts. */
export interface PythonFiles {
  indexURL: string
  lockFileURL: string
  stdLibURL: string
}
export interface PythonRun {
  script: string
  /** Variables that the script finds. */
  context: Record<string, unknown>
}
export type PythonOutcome = { result: string } | { error: string }

type Python = Awaited<ReturnType<typeof loadPyodide>>
let loading: Promise<Python> | undefined

/** First it is told where its files are, then it runs one script: none finds what another one has left. */
self.onmessage = async ({ data }: MessageEvent<PythonFiles | PythonRun>) => {
  if ('indexURL' in data) {
    loading = load(data)
    loading.catch(() => {}) // The run hears of it.
  } else self.postMessage(await run(data))
}

async function load(files: PythonFiles): Promise<Python> {
  // Scripts come from models: they get nothing of the page that they could reach by "import js".
  const python = await loadPyodide({ ...files, jsglobals: {} })
  cutOff()
  return python
}

async function run({ script, context }: PythonRun): Promise<PythonOutcome> {
  const printed: string[] = []
  try {
    const python = await loading!
    const print = { batched: (line: string) => void printed.push(line) }
    python.setStdout(print)
    python.setStderr(print)
    const globals = python.toPy({ ...context, __name__: '__main__' }) as never
    await python.runPythonAsync(script, { globals, filename: SCRIPT })
    python.runPython('import sys; sys.stdout.flush(); sys.stderr.flush()')
    return { result: printed.join('\n') }
  } catch (error) {
    return { error: [...printed, explain(error instanceof Error ? error.message : String(error))].join('\n') }
  }
}

const SCRIPT = 'script.py'

/** Everything by which a worker reaches others; the interpreter has loaded what it needs. */
function cutOff(): void {
  const ways = [
    'fetch',
    'XMLHttpRequest',
    'WebSocket',
    'WebSocketStream',
    'WebTransport',
    'EventSource',
    'Worker',
    'BroadcastChannel',
    'importScripts',
    'indexedDB',
    'caches',
    'navigator',
  ]
  for (const name of ways) Object.defineProperty(self, name, { value: undefined })
}

function explain(message: string): string {
  const missing = /ModuleNotFoundError: (?:No module named|The module) '([^']+)'/.exec(message)?.[1]
  if (missing) {
    return `ModuleNotFoundError: "${missing}" is not available. Only the standard library of Python is; other packages would have to be downloaded.`
  }
  // The first lines tell of the interpreter's own files.
  const own = message.indexOf(`  File "${SCRIPT}"`)
  return own < 0 ? message.trim() : `Traceback (most recent call last):\n${message.slice(own).trimEnd()}`
}
