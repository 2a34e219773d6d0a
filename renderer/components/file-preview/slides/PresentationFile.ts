import type { Archive } from '../office/archive'
import { attribute, find, findAll, parseXml } from './xml'

/** One file of a presentation, with the files that it names. */
export interface Part {
  root: Element
  /** Paths in the archive, by the ids that the part uses. What lies outside the file is left out. */
  targets: ReadonlyMap<string, string>
  /** The path of the only part of a kind, such as the layout of a slide. */
  targetOfKind: (kind: string) => string | undefined
}

export class PresentationFile {
  private readonly parts = new Map<string, Promise<Part>>()

  constructor(private readonly archive: Archive) {}

  /** Read once, since slides share their layouts. */
  getPart(path: string): Promise<Part> {
    let part = this.parts.get(path)
    if (!part) {
      part = this.readPart(path)
      this.parts.set(path, part)
    }
    return part
  }

  private async readPart(path: string): Promise<Part> {
    const [folder, name] = [path.slice(0, path.lastIndexOf('/')), path.slice(path.lastIndexOf('/') + 1)]
    const [text, relations] = await Promise.all([
      this.archive.readText(path),
      this.archive.readText(`${folder}/_rels/${name}.rels`),
    ])
    if (text === undefined) throw new Error(`The presentation lacks ${path}`)
    const inside = findAll(relations ? parseXml(relations) : undefined, 'Relationship')
      .filter((relation) => attribute(relation, 'TargetMode')?.trim().toLowerCase() !== 'external')
      .map((relation) => ({
        id: attribute(relation, 'Id') ?? '',
        kind: getRelationshipTypeName(attribute(relation, 'Type') ?? ''),
        path: resolvePath(folder, attribute(relation, 'Target') ?? ''),
      }))
    return {
      root: parseXml(text),
      targets: new Map(inside.map((relation) => [relation.id, relation.path])),
      targetOfKind: (kind) => inside.find((relation) => relation.kind === kind)?.path,
    }
  }

  /** As an address that holds the picture itself; nothing for kinds that browsers don't know. */
  async getPicture(path: string): Promise<string | undefined> {
    const type = PICTURE_TYPES[path.slice(path.lastIndexOf('.') + 1).toLowerCase()]
    const bytes = type && (await this.archive.read(path))
    if (!bytes) return undefined
    const reader = new FileReader()
    const { promise, resolve, reject } = Promise.withResolvers<string>()
    reader.addEventListener('load', () => resolve(reader.result as string))
    reader.addEventListener('error', () => reject(reader.error!))
    reader.readAsDataURL(new Blob([bytes], { type }))
    return promise
  }

  async getSlides(): Promise<{ paths: string[]; width: number; height: number }> {
    const { root, targets } = await this.getPart('ppt/presentation.xml')
    const size = find(root, 'sldSz')
    const ids = findAll(find(root, 'sldIdLst'), 'sldId')
    return {
      // Their own id is a number without a prefix.
      paths: ids.flatMap((slide) => targets.get(slide.getAttributeNS(RELATIONS, 'id') ?? '') ?? []),
      width: Number(attribute(size, 'cx') ?? 12_192_000) / 9525,
      height: Number(attribute(size, 'cy') ?? 6_858_000) / 9525,
    }
  }
}

const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

const PICTURE_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  svg: 'image/svg+xml',
}

const getRelationshipTypeName = (type: string): string => {
  const name = type.trim().toLowerCase()
  return name.slice(name.lastIndexOf('/') + 1)
}

function resolvePath(folder: string, target: string): string {
  const segments = target.startsWith('/') ? [] : folder.split('/')
  for (const segment of target.split('/')) {
    if (segment === '..') segments.pop()
    else if (segment && segment !== '.') segments.push(segment)
  }
  return segments.join('/')
}
