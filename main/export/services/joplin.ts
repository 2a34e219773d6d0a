import { askNoteService } from './request'
import { joinSections, type NoteService } from './types'

export const joplin: NoteService = (get) => {
  const [url, token] = [get('joplin.url').replace(/\/$/, ''), get('joplin.token')]
  if (!url || !token) return undefined
  return async (document) => {
    const { isOk, status, data } = await askNoteService(`${url}/notes?token=${encodeURIComponent(token)}`, {
      body: { title: document.title, body: joinSections(document), source: 'Vorelith' },
    })
    if (!isOk) throw new Error(`service not available: HTTP ${status}`)
    if ((data as { error?: unknown } | undefined)?.error) throw new Error('response error')
  }
}
