import http from 'node:http'
import net, { type AddressInfo } from 'node:net'

import { expect, it } from 'vitest'

import type { Assistant } from '@shared/data/assistant'
import { startModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'
import { startApp } from '@tests/support/startApp'

import { connectService, say, takeModels, untilAnswered } from '../conversation/page'

/** A page of the public internet: the proxy leads every address there. */
async function startInternet() {
  const site = http.createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html')
    response.end(
      '<title>Tea</title><h1>Green tea</h1><p>Needs <a href="/cups">cups</a></p><script>1</script>',
    )
  })
  site.on('connect', (_request, socket) => {
    const { port } = site.address() as AddressInfo
    const onward = net.connect(port, '127.0.0.1', () => socket.write('HTTP/1.1 200 OK\r\n\r\n'))
    onward.on('error', () => socket.destroy())
    socket.on('error', () => onward.destroy())
    socket.pipe(onward).pipe(socket)
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(site.address() as AddressInfo).port}`,
    [Symbol.dispose]: () => void site.close(),
  }
}

it('lets models compute, fetch and browse without anything installed', async () => {
  const site = 'http://93.184.216.34/tea'
  const calls: [tool: RegExp, input: object, answer: string][] = [
    [/pythonExecute/, { code: 'print(sum(numbers))', context: { numbers: [1, 2, 39] } }, '42'],
    [/pythonExecute/, { code: 'import js\njs.fetch("/")' }, 'line 2, in <module>'],
    [/pythonExecute/, { code: 'import numpy' }, '"numpy" is not available'],
    [/pythonExecute/, { code: 'while True: pass', timeout: 1000 }, 'failed: Python execution timed out'],
    [/fetchMarkdown/, { url: site }, '# Green tea\n\nNeeds [cups](/cups)'],
    [/browser.*open/i, { url: site, format: 'markdown' }, '# Green tea'],
    [/snapshot/, {}, '[link] cups -> http://93.184.216.34/cups'],
    [/screenshot/, {}, 'image/png'],
    [/execute$/, { code: 'location.href = "http://127.0.0.1/"' }, '127.0.0.1'],
    [/browser.*open/i, { url: 'http://127.0.0.1/' }, 'local or private addresses are not allowed'],
  ]
  await using models = await startModelServer()
  models.next(
    ...calls.map(([tool, input]) => ({ call }: { call?: { tools: string[] } }) => {
      const name = call!.tools.find((each) => tool.test(each))
      if (!name) throw new Error(`No ${tool.source} among ${call!.tools.join()}`)
      return { toolCalls: [{ name, input }] }
    }),
  )
  using internet = await startInternet()
  await using app = await startApp()
  const { page } = app
  await page.evaluate(
    (url) =>
      window.api.preference.setMultiple({
        'app.proxy.mode': 'custom',
        'app.proxy.url': url,
        'app.proxy.bypass_rules': '127.0.0.0/8',
      }),
    internet.url,
  )
  await connectService(page, models)
  await takeModels(page)
  for (const name of ['@zentri/python', '@zentri/fetch', '@zentri/browser']) {
    await askDataApi(page, 'POST', '/mcp-servers', { name, type: 'inMemory', isActive: true })
  }
  const { items } = await askDataApi<{ items: Assistant[] }>(page, 'GET', '/assistants')
  const { id, settings } = items[0]!
  await askDataApi(page, 'PATCH', `/assistants/${id}`, { settings: { ...settings, mcpMode: 'auto' } })
  await say(page, 'Go')
  await untilAnswered(page)
  const answered = models.requests.flatMap(({ call }) => (call?.isToolAnswer ? call.prompt : []))
  expect(answered).toEqual(calls.map(([, , answer]) => expect.stringContaining(answer)))
})
