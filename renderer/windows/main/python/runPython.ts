import lockFileUrl from 'pyodide/pyodide-lock.json?url'
import programUrl from 'pyodide/pyodide.asm.wasm?url'
import libraryUrl from 'pyodide/python_stdlib.zip?url'

import type { PythonFiles, PythonOutcome, PythonRun } from './python.worker'
// oxlint-disable-next-line import/default -- the build makes one of it.
import workerUrl from './python.worker.ts?worker&url'

const SPARE_MS = 120_000

/** What the script prints. One that takes too long is ended. */
export async function runPython(
  script: string,
  context: Record<string, unknown>,
  timeout: number,
): Promise<PythonOutcome> {
  const worker = takeSpare() ?? startInterpreter()
  const run: PythonRun = { script, context }
  let timer: number | undefined
  try {
    return await new Promise<PythonOutcome>((resolve) => {
      timer = window.setTimeout(() => resolve({ error: 'Python execution timed out' }), timeout)
      worker.onmessage = ({ data }: MessageEvent<PythonOutcome>) => resolve(data)
      worker.onerror = ({ message }) =>
        resolve({ error: message || 'The Python interpreter failed to start' })
      worker.postMessage(run)
    })
  } finally {
    clearTimeout(timer)
    worker.terminate()
    keepSpare()
  }
}

// ---- the next interpreter ---------------------------------------------------------------------------------------

/** It takes seconds to start, and models seldom leave it at one script. */
let spare: { worker: Worker; timer: number } | undefined

function takeSpare(): Worker | undefined {
  const taken = spare
  spare = undefined
  clearTimeout(taken?.timer)
  return taken?.worker
}

function keepSpare(): void {
  takeSpare()?.terminate()
  const worker = startInterpreter()
  spare = { worker, timer: window.setTimeout(() => takeSpare()?.terminate(), SPARE_MS) }
}

const absolute = (url: string): string => new URL(url, document.baseURI).href

/** A worker from such an address is bound by the policy of the page: it loads scripts from the application alone. */
const starterUrl = URL.createObjectURL(
  new Blob([`import ${JSON.stringify(absolute(workerUrl))}`], { type: 'text/javascript' }),
)

function startInterpreter(): Worker {
  const worker = new Worker(starterUrl, { type: 'module', name: 'python' })
  const files: PythonFiles = {
    // It adds the name of its program to this address, where a question mark makes it count for nothing.
    indexURL: `${absolute(programUrl)}?/`,
    lockFileURL: absolute(lockFileUrl),
    stdLibURL: absolute(libraryUrl),
  }
  worker.postMessage(files)
  return worker
}
