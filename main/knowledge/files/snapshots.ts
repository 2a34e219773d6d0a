import path from 'node:path'

import { sanitizeFilename } from '@shared/data/file'

import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import {
  getKnowledgeBaseFilePath,
  type ReservedPaths,
  reserveImportedFileRelativePath,
  writeFileIntoKnowledgeBaseAt,
} from './layout'

/** Notes and web pages become Markdown files of their base, so that they can be read like all others. */

interface Frontmatter {
  type: string
  title?: string
  resource?: string
  timestamp?: string
}

function serializeOkfFrontmatter({ type, title, resource, timestamp }: Frontmatter): string {
  const fields = Object.entries({ type, title, resource, timestamp }).filter(
    ([, value]) => value !== undefined,
  )
  const lines = fields.map(([name, value]) => `${name}: ${JSON.stringify(value)}`)
  return ['---', ...lines, '---', ''].join('\n')
}

/** Only what `serializeOkfFrontmatter` writes: a snapshot may begin with lines of its own. */
const FRONTMATTER = /^---\ntype: "[^\n]*"\n(?:(?:title|resource|timestamp): "[^\n]*"\n)*---\n/

export const removeOkfFrontmatter = (text: string): string => text.replace(FRONTMATTER, '')

const SNAPSHOT_TITLE_MAX = 80

/** The names that are taken, or the earlier snapshot, which is written anew under the name that people know. */
type Place = ReservedPaths | string

export async function captureUrlSnapshotFile(
  baseId: string,
  url: string,
  markdown: string,
  reserved: ReservedPaths,
  pageTitle?: string,
): Promise<string> {
  const { slug, fileText } = buildUrlSnapshotFile(url, markdown, new Date().toISOString(), pageTitle)
  return writeSnapshot(baseId, slug, fileText, reserved)
}

export async function captureNoteSnapshotFile(
  baseId: string,
  source: string,
  content: string,
  place: Place,
): Promise<string> {
  // A note is called what its file is called; other texts bring no more than a title.
  const name = path.isAbsolute(source) ? path.basename(source, path.extname(source)) : ''
  const title = name || headingOf(content) || firstLineOf(content) || source
  const slug = toSlug(title) || toSlug(source) || 'note'
  const frontmatter = serializeOkfFrontmatter({
    type: 'Note',
    title: title.slice(0, SNAPSHOT_TITLE_MAX),
    timestamp: new Date().toISOString(),
  })
  return writeSnapshot(baseId, slug, frontmatter + content, place)
}

function buildUrlSnapshotFile(url: string, markdown: string, timestamp: string, pageTitle?: string) {
  const title = pageTitle?.trim() || headingOf(markdown) || undefined
  const frontmatter = serializeOkfFrontmatter({ type: 'URL', title, resource: url, timestamp })
  return { slug: deriveUrlSnapshotSlug(markdown, url, pageTitle), fileText: frontmatter + markdown }
}

const deriveUrlSnapshotSlug = (markdown: string, url: string, pageTitle?: string): string =>
  toSlug(pageTitle?.trim() || headingOf(markdown)) || toSlug(urlStem(url)) || 'page'

async function writeSnapshot(baseId: string, slug: string, text: string, place: Place): Promise<string> {
  if (typeof place === 'string') {
    await atomicWriteFile(getKnowledgeBaseFilePath(baseId, place), text)
    return place
  }
  const relativePath = reserveImportedFileRelativePath(`${slug}.md`, false, place)
  return writeFileIntoKnowledgeBaseAt(baseId, relativePath, text)
}

/** Short enough that a number and the extension fit behind it. */
function toSlug(title: string): string {
  const slug = sanitizeFilename(Array.from(title).slice(0, SNAPSHOT_TITLE_MAX).join('').trim()).replace(
    /^\.+/,
    '',
  )
  return slug === 'untitled' ? '' : slug
}

const headingOf = (markdown: string): string => /^#{1,6}[ \t]+(.+?)[ \t]*#*$/m.exec(markdown)?.[1] ?? ''

const firstLineOf = (text: string): string =>
  text
    .trim()
    .split(/[\r\n]/, 1)[0]!
    .trim()

/** "docs/guide.html" of a page says "guide"; a bare host says itself. */
function urlStem(address: string): string {
  const url = URL.parse(address)
  if (!url) return ''
  const last = url.pathname.split('/').findLast(Boolean) ?? url.hostname
  try {
    return decodeURIComponent(last).replace(/\.[a-z]{2,5}$/i, '')
  } catch {
    return last // A lone "%".
  }
}
