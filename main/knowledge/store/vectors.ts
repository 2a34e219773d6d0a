/**
 * Vectors are kept in a byte a number, which is near enough to compare them, and their signs once more in a bit each.
 * The bits of a whole base lie in memory and tell at once which few vectors are worth a closer look.
 */

export type Vector = ArrayLike<number>

export function packVector(vector: Vector): Uint8Array {
  let largest = 0
  for (let at = 0; at < vector.length; at += 1) largest = Math.max(largest, Math.abs(vector[at]!))
  const packed = new Int8Array(vector.length)
  const scale = largest === 0 ? 0 : 127 / largest
  for (let at = 0; at < vector.length; at += 1) packed[at] = Math.round(vector[at]! * scale)
  return new Uint8Array(packed.buffer)
}

/** In whole words of 32 bits. */
export function packSigns(vector: Vector): Uint8Array {
  const words = new Uint32Array(Math.ceil(vector.length / 32))
  for (let at = 0; at < vector.length; at += 1) if (vector[at]! > 0) words[at >>> 5]! |= 1 << (at & 31)
  return new Uint8Array(words.buffer)
}

/** From -1 to 1; null where nothing can be compared. */
export function similarityOf(query: Vector, packed: Uint8Array): number | null {
  if (packed.byteLength !== query.length) return null
  const vector = new Int8Array(packed.buffer, packed.byteOffset, packed.byteLength)
  let product = 0
  let ownLength = 0
  let queryLength = 0
  for (let at = 0; at < vector.length; at += 1) {
    const own = vector[at]!
    const wanted = query[at]!
    product += own * wanted
    ownLength += own * own
    queryLength += wanted * wanted
  }
  const length = Math.sqrt(ownLength * queryLength)
  return length === 0 ? null : product / length
}

/** The signs of all vectors of a base, by their ids. */
export class SignTable {
  private ids = new Int32Array(1024)
  private signs = new Uint32Array(0)
  private readonly places = new Map<number, number>()
  private words = 0

  get size(): number {
    return this.places.size
  }

  add(id: number, signs: Uint8Array): void {
    const words = signs.byteLength / 4
    if (this.size === 0 && this.words !== words) {
      this.words = words
      this.signs = new Uint32Array(this.ids.length * words)
    }
    // Of another width than the rest: nothing can be compared with it.
    if (words !== this.words || this.places.has(id)) return
    const place = this.size
    if (place === this.ids.length) this.grow()
    this.ids[place] = id
    // Buffers of the database need not begin where a word does.
    this.signs.set(new Uint32Array(signs.slice().buffer), place * words)
    this.places.set(id, place)
  }

  /** The last one takes its place. */
  remove(id: number): void {
    const place = this.places.get(id)
    if (place === undefined) return
    const last = this.size - 1
    const lastId = this.ids[last]!
    this.ids[place] = lastId
    this.signs.copyWithin(place * this.words, last * this.words, (last + 1) * this.words)
    this.places.set(lastId, place)
    this.places.delete(id)
  }

  /** Those that differ in the fewest signs, in no order. */
  findNearest(signs: Uint8Array, count: number): number[] {
    const { size, words } = this
    if (size <= count) return Array.from(this.ids.subarray(0, size))
    if (signs.byteLength !== words * 4) return []
    const query = new Uint32Array(signs.slice().buffer)
    const distances = new Uint16Array(size)
    const byDistance = new Uint32Array(words * 32 + 1)
    for (let place = 0, at = 0; place < size; place += 1) {
      let distance = 0
      for (let word = 0; word < words; word += 1, at += 1)
        distance += countBits(this.signs[at]! ^ query[word]!)
      distances[place] = distance
      byDistance[distance]! += 1
    }
    let furthest = 0
    for (let found = byDistance[0]!; found < count; found += byDistance[furthest]!) furthest += 1
    const nearest: number[] = []
    for (let place = 0; place < size; place += 1)
      if (distances[place]! <= furthest) nearest.push(this.ids[place]!)
    return nearest
  }

  private grow(): void {
    const [ids, signs] = [this.ids, this.signs]
    this.ids = new Int32Array(ids.length * 2)
    this.ids.set(ids)
    this.signs = new Uint32Array(signs.length * 2)
    this.signs.set(signs)
  }
}

function countBits(word: number): number {
  let bits = word - ((word >>> 1) & 0x55555555)
  bits = (bits & 0x33333333) + ((bits >>> 2) & 0x33333333)
  return Math.imul((bits + (bits >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24
}
