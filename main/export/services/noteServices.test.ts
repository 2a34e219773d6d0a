import dns from 'node:dns'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'

import type { NoteServiceDocument } from '@shared/ipc/noteServices'
import { testApp } from '@tests/support/testApp'

import { DbService } from '../../data/db/DbService'
import { PreferenceService } from '../../data/PreferenceService'
import { noteServiceHandlers } from './index'
import { joplin } from './joplin'
import { createNotion } from './notion'
import { siyuan } from './siyuan'
import type { NoteService } from './types'
import { createYuque } from './yuque'

/** Stands in for all four services. */
let requests: { line: string; key: string | undefined; body: unknown }[]
let answers: Record<string, { status?: number; data: unknown }>
let made = 0
const server = createServer(async (incoming, response) => {
  const text = Buffer.concat(await incoming.toArray()).toString()
  const body: unknown = text && JSON.parse(text)
  const line = `${incoming.method} ${incoming.url}`
  const key = incoming.headers.authorization ?? incoming.headers['x-auth-token']?.toString()
  requests.push({ line, key, body })
  const refuse = (message: string) => response.writeHead(400).end(JSON.stringify({ message }))
  // Notion looks at the ending alone, whatever lies there.
  if (/"external":\{"url":"[^"]*(?<!\.png)"/.test(text)) return refuse('Invalid image url.')
  if (/"link":\{"url":"[^"]*~/.test(text)) return refuse('Invalid URL for link.')
  const { children = [] } = body as { children?: unknown[] }
  const { status = 200, data } = answers[line] ?? {
    data: { id: 'page', code: 0, data: { id: 7 }, results: children.map(() => ({ id: `b${++made}` })) },
  }
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(data))
})
let host: string
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  host = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => server.close())
beforeEach(() => {
  requests = []
  answers = {}
  made = 0
})

const SETTINGS: Record<string, string> = {
  'notion.api_key': 'secret',
  'notion.database_id': 'base',
  'yuque.token': 'secret',
  'yuque.repo_id': '12',
  'joplin.token': 'secret',
  'siyuan.token': 'secret',
  'siyuan.box_id': 'box',
  'siyuan.root_path': 'notes',
}
const send = (service: NoteService, document: Partial<NoteServiceDocument> = {}) =>
  service((key) => (key.endsWith('url') ? host : (SETTINGS[key] ?? '')))!({
    title: 'a/b [1]',
    sections: [{ markdown: 'one' }, { markdown: 'two' }],
    ...document,
  })

it('gives a text to each service in its own way', async () => {
  await send(joplin)
  await send(createYuque(host), {
    sections: [{ markdown: 'See ![a cat](<file:///home/ann/a (1).png>) ![b](https://a.example/b.png)' }],
  })
  answers['POST /api/template/renderSprig'] = { data: { code: 0, data: '/notes' } }
  await send(siyuan)
  expect(requests.map(({ line }) => line)).toEqual([
    'POST /notes?token=secret',
    'POST /api/v2/repos/12/docs',
    'PUT /api/v2/repos/12/toc',
    'POST /api/notebook/lsNotebooks',
    'POST /api/template/renderSprig',
    'POST /api/filetree/createDocWithMd',
  ])
  expect(requests[0]!.body).toEqual({ title: 'a/b [1]', body: 'one\n\ntwo', source: 'Vorelith' })
  // Pictures of this computer are nowhere to be seen there.
  expect(requests[1]!.body).toMatchObject({ body: 'See a cat ![b](https://a.example/b.png)' })
  expect(requests[2]!.body).toMatchObject({ doc_ids: [7] })
  expect(requests[4]!.body).toEqual({ template: '/notes' })
  // A "/" would put it below another document.
  expect(requests[5]).toMatchObject({ key: 'Token secret', body: { path: '/notes/ab 1', notebook: 'box' } })
})

it('makes a page of Notion from any Markdown, also from long and deep ones', async () => {
  const markdown = [
    '## Answer',
    '- a\n  - b\n    - **c**',
    '| x | y |\n|---|---|\n| 1 |',
    '```ts\nlet a\n```',
    '[local](file:///x) [web](https://example.com)',
    ...Array.from({ length: 120 }, (_, index) => `Paragraph ${index}`),
  ].join('\n\n')
  const reasoning = 'well'
  await send(createNotion(host), {
    title: 'x'.repeat(33),
    sections: [{ markdown, reasoning }],
    reasoningTitle: 'Reasoning',
  })
  const [page, ...appended] = requests
  expect(page!.body).toMatchObject({
    properties: { Name: { title: [{ text: { content: `${'x'.repeat(29)}...` } }] } },
  })
  const blocks = appended.map(({ body }) => (body as { children: { type: string }[] }).children)
  // The deep list follows once its first entry has an id.
  expect(appended.map(({ line }) => line)).toEqual([
    'PATCH /v1/blocks/page/children',
    'PATCH /v1/blocks/b3/children',
    'PATCH /v1/blocks/page/children',
  ])
  expect(blocks.map(({ length }) => length)).toEqual([100, 1, 26])
  expect(blocks[0]!.slice(0, 6).map(({ type }) => type)).toEqual([
    'heading_2',
    'toggle',
    'bulleted_list_item',
    'table',
    'code',
    'paragraph',
  ])
  expect(JSON.stringify(blocks[0])).not.toContain('file:///')
})

it('writes out the pictures and links that Notion dislikes, and leaves no empty page behind', async () => {
  const markdown =
    '![](https://a.example/pic?id=1)\n\n- [Notes](https://a.example/~ann)\n- https://a.example/~bob'
  await send(createNotion(host), { sections: [{ markdown }] })
  const [, , { body }] = requests as [unknown, unknown, { body: unknown }]
  const texts = [...JSON.stringify(body).matchAll(/"content":"([^"]*)"/g)].map(([, content]) => content)
  expect(texts).toEqual([
    'https://a.example/pic?id=1',
    'Notes (https://a.example/~ann)',
    'https://a.example/~bob',
  ])
  answers = { 'PATCH /v1/blocks/page/children': { status: 500, data: {} } }
  await expect(send(createNotion(host))).rejects.toThrow('HTTP 500')
  expect(requests.at(-1)).toMatchObject({ line: 'PATCH /v1/pages/page', body: { archived: true } })
})

it('tells what a service says against it', async () => {
  answers['POST /v1/pages'] = { status: 401, data: { message: 'API token is invalid.' } }
  await expect(send(createNotion(host))).rejects.toThrow('API token is invalid.')
  // The page is there, but nothing is in it: that is no success.
  answers = { 'PATCH /v1/blocks/page/children': { status: 400, data: { message: 'body failed validation' } } }
  await expect(send(createNotion(host))).rejects.toThrow('body failed validation')
  answers['POST /notes?token=secret'] = { data: { error: 'Invalid "token" parameter' } }
  await expect(send(joplin)).rejects.toThrow('response error')
  answers['POST /notes?token=secret'] = { data: undefined }
  await expect(send(joplin)).rejects.toThrow('answered with a web page')
  answers['POST /api/notebook/lsNotebooks'] = { data: { code: -1, msg: 'Auth failed' } }
  await expect(send(siyuan)).rejects.toThrow('Auth failed')
  answers['PUT /api/v2/repos/12/toc'] = { status: 403, data: {} }
  await expect(send(createYuque(host))).rejects.toThrow('HTTP error! status: 403')
  expect(joplin(() => '')).toBeUndefined()
})

it('says that nobody answers, also where a name has several addresses', async () => {
  const addresses = ['127.0.0.1', '127.0.0.2'].map((address) => ({ address, family: 4 }))
  const lookUp = (_name: string, _options: object, callback: (error: null, found: object[]) => void) =>
    callback(null, addresses)
  using _ = vi.spyOn(dns, 'lookup').mockImplementation(lookUp as typeof dns.lookup)
  await using app = await testApp({ services: { DbService, PreferenceService } })
  await app.get('PreferenceService').setMultiple({
    // No program gets this port by chance.
    'data.integration.joplin.url': 'http://localhost:1030',
    'data.integration.joplin.token': 'secret',
  })
  const input = { service: 'joplin' as const, document: { title: 'a', sections: [], reasoningTitle: '' } }
  expect(await noteServiceHandlers['export.to_note_service'](input, { senderId: null })).toEqual({
    outcome: 'refused',
    reason: 'connect ECONNREFUSED 127.0.0.1:1030',
  })
})
