/**
 * Models of a few kilobytes for the runtime that runs the real ones. They are written in its format, protocol buffers,
 * of which this needs four kinds of fields.
 */

type Field = [number: number, value: number | string | Uint8Array | readonly Field[]]

function encode(fields: readonly Field[]): Buffer {
  return Buffer.concat(
    fields.map(([number, value]) => {
      if (typeof value === 'number') return Buffer.concat([varint(number << 3), varint(value)])
      const bytes =
        typeof value === 'string'
          ? Buffer.from(value)
          : value instanceof Uint8Array
            ? value
            : encode(value as readonly Field[])
      return Buffer.concat([varint((number << 3) | 2), varint(bytes.length), bytes])
    }),
  )
}

function varint(value: number): Buffer {
  const bytes: number[] = []
  for (; value > 127; value = Math.floor(value / 128)) bytes.push((value % 128) + 128)
  return Buffer.from([...bytes, value])
}

const FLOAT = 1
const INT64 = 7

const tensor = (name: string, type: number, dims: number[], data: Float32Array | BigInt64Array): Field => [
  5,
  [...dims.map((dim): Field => [1, dim]), [2, type], [8, name], [9, new Uint8Array(data.buffer)]],
]

const value = (field: 11 | 12, name: string, type: number, dims: (string | number)[]): Field => {
  const shape = dims.map((dim): Field => [1, [typeof dim === 'number' ? [1, dim] : [2, dim]]])
  return [
    field,
    [
      [1, name],
      [
        2,
        [
          [
            1,
            [
              [1, type],
              [2, shape],
            ],
          ],
        ],
      ],
    ],
  ]
}

const node = (operation: string, inputs: string[], output: string): Field => [
  1,
  [...inputs.map((input): Field => [1, input]), [2, output], [4, operation]],
]

const model = (graph: Field[]): Buffer =>
  encode([
    [1, 8],
    [7, [...graph, [2, 'tiny']]],
    [8, [[2, 17]]],
  ])

/** Adds up the vectors of all words so far. As the real one, it asks for what it has read before. */
export function makeEmbeddingModel(words: number, width: number): Buffer {
  const narrow = 8
  const vectors = Float32Array.from({ length: words * narrow }, (_, at) => Math.sin((at + 1) * 12.9898))
  return model([
    node('Gather', ['vectors', 'input_ids'], 'narrow'),
    node('CumSum', ['narrow', 'axis'], 'sum'),
    node('Tile', ['sum', 'repeats'], 'last_hidden_state'),
    tensor('vectors', FLOAT, [words, narrow], vectors),
    tensor('axis', INT64, [], BigInt64Array.of(1n)),
    tensor('repeats', INT64, [3], BigInt64Array.of(1n, 1n, BigInt(width / narrow))),
    value(11, 'input_ids', INT64, ['batch', 'length']),
    value(11, 'attention_mask', INT64, ['batch', 'length']),
    value(11, 'past_key_values.0.key', FLOAT, ['batch', 2, 'past', 4]),
    value(12, 'last_hidden_state', FLOAT, ['batch', 'length', width]),
  ])
}
