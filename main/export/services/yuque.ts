import { askNoteService, type ServiceRequest } from './request'
import { joinSections, type NoteService } from './types'

/** Companies have addresses of their own there, and a test has a stand-in. */
const HOST = process.env['YUQUE_API_URL'] || 'https://www.yuque.com'

/** Nobody else can see them there, and their addresses name the person's folders or are the picture itself. */
const LOCAL_PICTURE = /!\[((?:\\.|[^\]\\])*)\]\((?:<(?:file|data):[^>]*>|(?:file|data):[^)\s]*)\)/g

export const createYuque =
  (host = HOST): NoteService =>
  (get) => {
    const [token, repo] = [get('yuque.token'), get('yuque.repo_id')]
    if (!token || !repo) return undefined
    return async (document) => {
      const ask = async (place: string, request: ServiceRequest) => {
        const { isOk, status, data } = await askNoteService(
          `${host}/api/v2/repos/${encodeURIComponent(repo)}/${place}`,
          { ...request, headers: { 'X-Auth-Token': token, 'User-Agent': 'ZentriAI' } },
        )
        if (!isOk) throw new Error(`HTTP error! status: ${status}`)
        return data
      }
      const made = await ask('docs', {
        body: {
          title: document.title,
          slug: String(Date.now()),
          format: 'markdown',
          body: joinSections(document).replaceAll(LOCAL_PICTURE, '$1'),
        },
      })
      const id = (made as { data?: { id?: unknown } } | undefined)?.data?.id
      if (id === undefined) throw new Error('The answer names no document')
      // Without a place in the table of contents nobody finds it.
      const body = { action: 'appendNode', action_mode: 'sibling', doc_ids: [id] }
      await ask('toc', { method: 'PUT', body })
    }
  }
