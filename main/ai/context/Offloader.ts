import { createContentHasher } from '../../core/atomicFiles/contentHash'
import { encodeInSlices } from '../../core/atomicFiles/slices'
import { computeHeadTailExcerpt } from './excerpt'
import { getVFSOffloadReminder, URI_SCHEME } from './prompts'

/** Where the Offloader puts long texts. */
export interface StorageAdapter {
  write(vfsFilename: string, text: string): Promise<void>
  exists?(vfsFilename: string): boolean
  getPhysicalPath?(vfsFilename: string): string | null
}

export interface OffloadSizes {
  threshold: number
  headChars: number
  tailChars: number
}
type Offloaded = { isOffloaded: false; content: string } | { isOffloaded: true; content: string; uri: string }

/** The same text always has the same name. */
export async function computeVfsFilename(
  text: string,
): Promise<{ vfsFilename: string; contentHash: string }> {
  const hasher = createContentHasher()
  for await (const piece of encodeInSlices(text)) hasher.update(piece)
  const contentHash = hasher.digest()
  return { vfsFilename: `vfs_${contentHash.slice(0, 16)}.txt`, contentHash }
}

/** Puts long texts into files, and says what stands in their place. */
export class Offloader {
  /** A prompt is looked through again with every step of an answer. */
  private readonly done = new Map<string, Promise<Offloaded>>()

  constructor(private readonly adapter: StorageAdapter) {}

  async offloadAsync(text: string, sizes: OffloadSizes): Promise<Offloaded> {
    if (!isTooLong(text, sizes)) return { isOffloaded: false, content: text }
    const known = this.done.get(text)
    if (known) return known
    const work = this.offload(text, sizes)
    this.done.set(text, work)
    work.catch(() => this.done.delete(text)) // The next step tries again.
    return work
  }

  private async offload(text: string, { headChars, tailChars }: OffloadSizes): Promise<Offloaded> {
    const { vfsFilename } = await computeVfsFilename(text)
    if (!this.adapter.exists?.(vfsFilename)) await this.adapter.write(vfsFilename, text)
    const path = this.adapter.getPhysicalPath?.(vfsFilename)
    const excerpt = computeHeadTailExcerpt(text, headChars, tailChars)
    const content = getVFSOffloadReminder(vfsFilename, excerpt, path)
    return { isOffloaded: true, content, uri: URI_SCHEME + vfsFilename }
  }
}

/** False also where the excerpt would show all of it. */
export const isTooLong = ({ length }: string, { threshold, headChars, tailChars }: OffloadSizes): boolean =>
  length > threshold && headChars + tailChars < length
