import { createServer, type IncomingMessage } from 'node:http'

import { closeServer } from './closeServer'
import { zip } from './zip'

/**
 * A server that stands in for the services that read documents, each under its own addresses: Doc2x, MinerU (hosted
 * and one's own), Mistral and PaddleOCR. All of them find `text` in whatever they get.
 */
export async function startDocumentServices(text: string) {
  /** "PUT /upload", with the key that came along. */
  const requests: { line: string; key: string | undefined; body: Buffer }[] = []
  /** While it is set, nobody has come to an end. */
  const state = { isBusy: false, isOldMineru: false }
  /** Of MinerU's task. */
  let looks = 0

  const server = createServer(async (incoming, response) => {
    const body = await readBody(incoming)
    const { pathname, search } = new URL(incoming.url!, url)
    requests.push({ line: `${incoming.method} ${pathname}`, key: incoming.headers.authorization, body })
    const json = (value: object) =>
      response.setHeader('content-type', 'application/json').end(JSON.stringify(value))
    const done = <Value>(value: Value, busy: Value) => (state.isBusy ? busy : value)
    switch (`${incoming.method} ${pathname}`) {
      case 'PUT /upload':
      case 'DELETE /v1/files/f1':
        return json({})
      case 'GET /result.zip':
        return response.setHeader('content-type', 'application/octet-stream').end(zip({ './full.md': text }))
      // MinerU on a server of one's own
      case 'POST /v1/tasks': {
        if (state.isOldMineru) return response.writeHead(404).end('{"detail":"Not Found"}')
        const [{ file_name, bytes, ...unknown }] = (JSON.parse(body.toString()) as { files: [Ordered] }).files
        if (/[/\\:]/.test(file_name) || !Number.isInteger(bytes) || Object.keys(unknown).length > 0)
          return response.writeHead(400).end('{"detail":"invalid request"}')
        const place = { url: `${url}/upload`, headers: { 'x-size': String(bytes) } }
        const ordered = { task_id: 't1', files: [{ file_id: 'o1', status: 'waiting-file', upload: place }] }
        return response.writeHead(202).end(JSON.stringify(ordered))
      }
      case 'GET /v1/tasks/t1': {
        looks += 1
        const isDone = looks > 1 && !state.isBusy
        const file = isDone ? { status: 'completed', result_url: `${url}/result.zip` } : { status: 'running' }
        return json({ task_id: 't1', files: [{ file_id: 'o1', ...file }] })
      }
      case 'POST /v1/tasks/t1/cancel':
        return json({})
      case 'POST /file_parse':
        if (!state.isOldMineru) break
        return response
          .setHeader('content-type', 'application/zip; charset=utf-8')
          .end(zip({ './full.md': text }))
      // Doc2x
      case 'POST /api/v2/parse/preupload':
        return json({ code: 'success', data: { uid: 'd1', url: `${url}/upload` } })
      case 'GET /api/v2/parse/status':
        return json({
          code: 'success',
          data: done({ status: 'success' }, { status: 'processing', progress: 100 } as never),
        })
      case 'POST /api/v2/convert/parse':
        return json({ code: 'success', data: { status: 'processing' } })
      case 'GET /api/v2/convert/parse/result':
        return json({ code: 'success', data: { status: 'success', url: `${url}/result.zip${search}` } })
      // MinerU
      case 'POST /api/v4/file-urls/batch':
        return json({ code: 0, data: { batch_id: 'm1', file_urls: [`${url}/upload`] } })
      case 'GET /api/v4/extract-results/batch/m1': {
        const extraction = done({ state: 'done', full_zip_url: `${url}/result.zip` }, {
          state: 'running',
        } as never)
        return json({ code: 0, data: { extract_result: [extraction] } })
      }
      // Mistral
      case 'POST /v1/files':
        return json({ id: 'f1' })
      case 'GET /v1/files/f1/url':
        return json({ url: `${url}/signed` })
      case 'POST /v1/ocr':
        return json({ pages: [mistralPage(text, body.includes('"table_format"')), { markdown: ' ' }] })
      // PaddleOCR
      case 'POST /api/v2/ocr/jobs':
        return json({ data: { jobId: 'p1' } })
      case 'GET /api/v2/ocr/jobs/p1':
        return json({
          data: done({ state: 'done', resultUrl: { jsonUrl: `${url}/result.jsonl` } }, {
            state: 'running',
          } as never),
        })
      case 'GET /result.jsonl': {
        const result = {
          layoutParsingResults: [{ markdown: { text } }],
          ocrResults: [{ prunedResult: { rec_texts: [text, 5] } }],
        }
        return response.end(`${JSON.stringify({ result })}\n`)
      }
    }
    response.writeHead(404).end('Nothing here')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as { port: number }).port}`
  const stop = () => closeServer(server)
  return { url, requests, state, stop, [Symbol.asyncDispose]: stop }
}

interface Ordered {
  file_name: string
  bytes: number
}

/** Asked for tables in a form of its own, Mistral tells them apart from the text. */
const mistralPage = (text: string, isApart: boolean) => {
  const tables: { id: string; content: string }[] = []
  const markdown = text.replace(/<table>.*?<\/table>/gs, (content) => {
    const id = `tbl-${tables.length}.html`
    tables.push({ id, content })
    return `[${id}](${id})`
  })
  return isApart ? { markdown, tables } : { markdown: text }
}

async function readBody(incoming: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of incoming) chunks.push(chunk as Buffer)
  return Buffer.concat(chunks)
}
