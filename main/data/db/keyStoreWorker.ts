import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { workerData } from 'node:worker_threads'

/** A program of the system to be run, and the memory in which its answer is awaited. */
export interface KeyStoreOrder {
  program: string
  args: string[]
  /** Keys travel here: the arguments are there for every program to see. */
  input?: string
  /** Begins with the length of the answer in bytes, which is 0 until it is there. The answer follows as JSON. */
  memory: SharedArrayBuffer
}

export type KeyStoreAnswer = { output: string } | { error: string }

const { program, args, input, memory } = workerData as KeyStoreOrder

const answer = new TextEncoder().encode(JSON.stringify(await run())).subarray(0, memory.byteLength - 4)
new Uint8Array(memory, 4).set(answer)
const length = new Int32Array(memory, 0, 1)
Atomics.store(length, 0, answer.length)
Atomics.notify(length, 0)

async function run(): Promise<KeyStoreAnswer> {
  try {
    const running = promisify(execFile)(program, args, { timeout: 10_000, windowsHide: true })
    // A program that ends without reading says more by its exit code.
    running.child.stdin?.on('error', () => {}).end(input)
    return { output: (await running).stdout.trim() }
  } catch (error) {
    // The command and the first complaint: PowerShell goes on with the line that failed, which may hold the key.
    return { error: (error as Error).message.split('\n', 2).join('\n').slice(0, 500) }
  }
}
