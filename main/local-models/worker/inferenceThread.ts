import { spawn } from 'node:child_process'
import { parentPort, workerData } from 'node:worker_threads'

import type { InferenceReply, InferenceRequest } from './orders.ts'

/**
 * Speaks with the process that runs the models. There are a thousand numbers a text, and the main thread would be busy
 * for longer with reading them than with all else that it does for a request.
 */

const [program, args] = workerData as [program: string, args: string[]]

const child = spawn(program, args, {
  stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  serialization: 'advanced',
  windowsHide: true,
})

parentPort!.on('message', (request: InferenceRequest | 'end') => {
  // In the middle of a calculation it hears nothing else.
  if (request === 'end') child.kill('SIGKILL')
  else child.send(request)
})

child.on('message', (reply: InferenceReply) => {
  if (reply.type !== 'result' || !reply.embeddings) return parentPort!.postMessage(reply)
  // Memory that all threads share: it is never copied again, on the way to an index neither.
  const { numbers, width } = reply.embeddings
  const shared = new Float32Array(new SharedArrayBuffer(numbers.byteLength))
  shared.set(numbers)
  parentPort!.postMessage({ ...reply, embeddings: { numbers: shared, width } })
})

// The thread ends with its process, and the application hears why.
child.on('exit', (code, signal) => {
  throw new Error(`inference worker exited unexpectedly (code ${code ?? signal})`)
})
