import { createRequire } from 'node:module'
import os from 'node:os'

/**
 * The runtime's own binding, without the packages that usually stand around it: those bring 200 MB for other systems
 * with them, and download more when they are installed.
 */

type Numbers = Float32Array | BigInt64Array

export class Tensor<Data extends Numbers = Numbers> {
  readonly type: string
  readonly data: Data
  readonly dims: readonly number[]
  readonly location = 'cpu'

  constructor(type: string, data: Data, dims: readonly number[]) {
    this.type = type
    this.data = data
    this.dims = dims
  }
}

export const floats = (data: Float32Array, dims: readonly number[]) => new Tensor('float32', data, dims)
export const integers = (data: BigInt64Array, dims: readonly number[]) => new Tensor('int64', data, dims)

interface ValueDescription {
  name: string
  /** -1: as the caller likes. */
  shape: number[]
}

export interface Session {
  readonly inputMetadata: readonly ValueDescription[]
  readonly outputMetadata: readonly ValueDescription[]
  loadModel(file: string, options: object): void
  run(
    inputs: Record<string, Tensor>,
    outputs: Record<string, null>,
    options: object,
  ): Record<string, Tensor<Float32Array>>
}

interface Binding {
  InferenceSession: new () => Session
  initOrtOnce(logLevel: number, tensor: typeof Tensor): void
}

const ERRORS_ONLY = 3

let binding: Binding | undefined

export function openModel(bindingPath: string, file: string): Session {
  if (!binding) {
    const load = createRequire(import.meta.url)
    binding = load(bindingPath) as Binding
    binding.initOrtOnce(ERRORS_ONLY, Tensor)
  }
  const session = new binding.InferenceSession()
  // The other half of the processor is for the person.
  session.loadModel(file, { intraOpNumThreads: Math.max(1, Math.floor(os.availableParallelism() / 2)) })
  return session
}
