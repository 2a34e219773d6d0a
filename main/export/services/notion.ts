import type { NoteServiceDocument } from '@shared/ipc/noteServices'

import type { NotionBlock } from './notionBlocks'
import { askNoteService, type ServiceRequest } from './request'
import type { NoteService } from './types'

/** A company may have a server of its own between, and a test a stand-in. */
const HOST = process.env['NOTION_API_URL'] || 'https://api.notion.com'
const VERSION = '2022-06-28'
const LONGEST_TITLE = 32
const BLOCKS_AT_ONCE = 100

class NotionError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message)
  }
}

export const createNotion =
  (host = HOST): NoteService =>
  (get) => {
    const [apiKey, database] = [get('notion.api_key'), get('notion.database_id')]
    if (!apiKey || !database) return undefined
    const titleProperty = get('notion.page_name_key') || 'Name'
    return async (document) => {
      const ask = async (place: string, request: ServiceRequest) => {
        const headers = { Authorization: `Bearer ${apiKey}`, 'Notion-Version': VERSION }
        const { isOk, status, data } = await askNoteService(`${host}/v1/${place}`, { ...request, headers })
        const answer = (data ?? {}) as { id?: string; message?: string; results?: { id: string }[] }
        if (!isOk) throw new NotionError(answer.message || `HTTP ${status}`, status)
        return answer
      }
      /** The service takes a hundred blocks at a time, and few levels of them. */
      const append = async (parent: string, blocks: readonly NotionBlock[]): Promise<void> => {
        for (let done = 0; done < blocks.length; done += BLOCKS_AT_ONCE) {
          const part = blocks.slice(done, done + BLOCKS_AT_ONCE).map(cutChildren)
          const send = (children: unknown) =>
            ask(`blocks/${parent}/children`, { method: 'PATCH', body: { children } })
          const children = part.map(({ block }) => block)
          const { results = [] } = await send(children).catch((error: unknown) => {
            // It takes nothing of all this for one address that isn't to its taste.
            if (!(error instanceof NotionError) || error.status !== 400) throw error
            return send(writeOutAddresses(children))
          })
          for (const [index, { rest }] of part.entries()) {
            if (rest.length > 0) await append(results[index]!.id, rest)
          }
        }
      }
      const { writeOutAddresses } = await import('./notionBlocks')
      const blocks = await toBlocks(document)
      if (blocks.length === 0) throw new Error('There is nothing to export')
      const page = await ask('pages', {
        body: {
          parent: { database_id: database },
          properties: { [titleProperty]: { title: [{ text: { content: cutTitle(document.title) } }] } },
        },
      })
      try {
        await append(page.id!, blocks)
      } catch (error) {
        // Each new try would leave one more.
        await ask(`pages/${page.id}`, { method: 'PATCH', body: { archived: true } }).catch(() => {})
        throw error
      }
    }
  }

const cutTitle = (title: string) =>
  title.length > LONGEST_TITLE ? `${title.slice(0, LONGEST_TITLE - 3)}...` : title

async function toBlocks({ sections, reasoningTitle = '' }: NoteServiceDocument): Promise<NotionBlock[]> {
  const { textBlock, toNotionBlocks } = await import('./notionBlocks')
  return sections.flatMap(({ markdown, reasoning }) => {
    const blocks = toNotionBlocks(markdown)
    const thoughts = reasoning?.trim() && toNotionBlocks(reasoning.replaceAll(/<br\s*\/?>/g, '\n'))
    if (!thoughts) return blocks
    const toggle = textBlock('toggle', [{ text: `🤔 ${reasoningTitle}`, isBold: true }], thoughts)
    return [...blocks.slice(0, 1), toggle, ...blocks.slice(1)]
  })
}

/** A block with the children that may come along; others follow once the block has its id. */
function cutChildren(block: NotionBlock): { block: NotionBlock; rest: readonly NotionBlock[] } {
  const { type } = block
  const { children = [], ...content } = block[type] as { children?: NotionBlock[] }
  const isFlat = children.every((child) => !(child[child.type] as { children?: unknown[] }).children?.length)
  if (type === 'table' || (isFlat && children.length <= BLOCKS_AT_ONCE)) return { block, rest: [] }
  return { block: { ...block, [type]: content }, rest: children }
}
