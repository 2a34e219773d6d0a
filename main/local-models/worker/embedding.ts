import fs from 'node:fs/promises'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'

import { Tokenizer } from '@huggingface/tokenizers'

import { floats, integers, openModel, type Session, type Tensor } from './onnx.ts'

const WEIGHTS: Readonly<Record<string, string>> = { q8: 'onnx/model_quantized.onnx' }

/** The memory that the model takes grows with the number of texts and with the square of their length. */
const MOST_SQUARES = 2048 ** 2
const MOST_TEXTS = 64

export class EmbeddingModel {
  private tokenizer: Promise<Tokenizer> | undefined
  private session: Session | undefined
  readonly modelDir: string
  private readonly options: { bindingPath: string; dtype: string; maxTokens: number }

  constructor(modelDir: string, options: { bindingPath: string; dtype: string; maxTokens: number }) {
    this.modelDir = modelDir
    this.options = options
  }

  async countTokens(texts: readonly string[]): Promise<number[]> {
    const tokenizer = await this.getTokenizer()
    return texts.map((text) => tokenizer.encode(text).ids.length)
  }

  /** The vectors of all texts, each of length 1. */
  async embed(texts: readonly string[]): Promise<{ numbers: Float32Array; width: number }> {
    const tokenizer = await this.getTokenizer()
    const { bindingPath, dtype } = this.options
    this.session ??= openModel(bindingPath, path.join(this.modelDir, WEIGHTS[dtype]!))
    const inputs = texts.map((text) => this.shorten(tokenizer.encode(text).ids))
    // Texts of one length together: what a short one is filled up with costs as much as words do.
    const order = inputs.map((_, at) => at).sort((one, other) => inputs[one]!.length - inputs[other]!.length)
    let numbers = new Float32Array()
    let width = 0
    for (let start = 0; start < order.length;) {
      const batch = takeBatch(order.slice(start), inputs)
      const vectors = this.run(batch.map((at) => inputs[at]!))
      if (width === 0) {
        width = vectors[0]!.length
        numbers = new Float32Array(width * texts.length)
      }
      for (const [place, at] of batch.entries()) numbers.set(vectors[place]!, at * width)
      start += batch.length
      await nextTurn() // When the application is gone, the process hears of it here, and ends.
    }
    return { numbers, width }
  }

  /** Its last token stands for the end of the text, and the vector is read there. */
  private shorten(ids: number[]): number[] {
    const { maxTokens } = this.options
    return ids.length > maxTokens ? [...ids.slice(0, maxTokens - 1), ids.at(-1)!] : ids
  }

  private run(inputs: readonly number[][]): Float32Array[] {
    const length = Math.max(1, ...inputs.map((ids) => ids.length))
    const dims = [inputs.length, length]
    const [ids, mask, positions] = [0, 1, 2].map(() => new BigInt64Array(inputs.length * length))
    for (const [row, tokens] of inputs.entries()) {
      for (const [at, id] of tokens.entries()) {
        ids![row * length + at] = BigInt(id)
        mask![row * length + at] = 1n
        positions![row * length + at] = BigInt(at)
      }
    }
    const known: Record<string, Tensor> = {
      input_ids: integers(ids!, dims),
      attention_mask: integers(mask!, dims),
      position_ids: integers(positions!, dims),
      token_type_ids: integers(new BigInt64Array(inputs.length * length), dims),
    }
    const session = this.session!
    const feeds = Object.fromEntries(
      session.inputMetadata.map(({ name, shape }) => [
        name,
        known[name] ?? nothingBefore(shape, inputs.length),
      ]),
    )
    const output = 'last_hidden_state'
    const { data, dims: found } = session.run(feeds, { [output]: null }, {})[output]!
    const width = found.at(-1)!
    return inputs.map((tokens, row) => {
      const start = (row * length + Math.max(0, tokens.length - 1)) * width
      return normalize(data.subarray(start, start + width))
    })
  }

  private getTokenizer(): Promise<Tokenizer> {
    const read = async (name: string) =>
      JSON.parse(await fs.readFile(path.join(this.modelDir, name), 'utf8')) as object
    this.tokenizer ??= Promise.all([read('tokenizer.json'), read('tokenizer_config.json')]).then(
      ([tokenizer, config]) => new Tokenizer(tokenizer, config),
    )
    return this.tokenizer
  }
}

function takeBatch(order: readonly number[], inputs: readonly number[][]): number[] {
  const batch: number[] = []
  for (const at of order) {
    const squares = (batch.length + 1) * inputs[at]!.length ** 2
    if (batch.length === MOST_TEXTS || (batch.length > 0 && squares > MOST_SQUARES)) break
    batch.push(at)
  }
  return batch
}

/** Models that also write texts ask for what they have read so far. */
const nothingBefore = (shape: readonly number[], texts: number): Tensor =>
  floats(
    new Float32Array(),
    shape.map((size, at) => (at === 0 ? texts : Math.max(0, size))),
  )

function normalize(vector: Float32Array): Float32Array {
  const length = Math.sqrt(vector.reduce((sum, number) => sum + number ** 2, 0)) || 1
  return vector.map((number) => number / length)
}
