import { askNoteService } from './request'
import { joinSections, type NoteService } from './types'

const DEFAULT_ROOT = '/Vorelith'

export const siyuan: NoteService = (get) => {
  const url = get('siyuan.api_url').replace(/\/+$/, '')
  const [token, notebook] = [get('siyuan.token'), get('siyuan.box_id')]
  if (!url || !token || !notebook) return undefined
  const root = get('siyuan.root_path') || DEFAULT_ROOT
  return async (document) => {
    const ask = async (place: string, body?: object): Promise<unknown> => {
      const { isOk, status, data } = await askNoteService(url + place, {
        headers: { Authorization: `Token ${token}` },
        body,
      })
      if (!isOk) throw new Error(`API request failed: HTTP ${status}`)
      const { code, msg, data: content } = (data ?? {}) as { code?: number; msg?: string; data?: unknown }
      if (code !== 0) throw new Error(msg ?? '')
      return content
    }
    await ask('/api/notebook/lsNotebooks')
    const folder = await ask('/api/template/renderSprig', {
      template: root.startsWith('/') ? root : `/${root}`,
    })
    // A "/" would make a document below another one.
    const name = document.title.replaceAll(/[#|\\^[\]/]/g, '')
    const path = `${String(folder)}/${name}`
    await ask('/api/filetree/createDocWithMd', { notebook, path, markdown: joinSections(document) })
  }
}
