import i18n from '@renderer/i18n'

/** A graph takes that long or, with a few more lines, for ever. */
const PATIENCE_MS = 10_000

type Answer = { svg: string } | { error: string }

/** One that is ready for the next graph; those that are drawn at the same time have workers of their own. */
let idle: Worker | undefined

/** The picture of a graph in Graphviz's language. It is made beside the page, where it can be given up. */
export async function layOutGraph(source: string, signal: AbortSignal): Promise<string> {
  const worker = idle ?? new Worker(new URL('./graphviz.worker.ts', import.meta.url), { type: 'module' })
  idle = undefined
  const answer = Promise.withResolvers<Answer>()
  worker.onmessage = ({ data }: MessageEvent<Answer>) => answer.resolve(data)
  worker.onerror = ({ message }) => answer.reject(new Error(message))
  const timer = setTimeout(() => answer.reject(new Error(i18n.t('preview.too_large'))), PATIENCE_MS)
  const stop = () => answer.reject(signal.reason)
  signal.addEventListener('abort', stop)
  try {
    signal.throwIfAborted()
    worker.postMessage(source)
    const result = await answer.promise
    if (!idle) idle = worker
    if ('error' in result) throw new Error(result.error)
    return result.svg
  } finally {
    if (idle !== worker) worker.terminate()
    clearTimeout(timer)
    signal.removeEventListener('abort', stop)
  }
}
