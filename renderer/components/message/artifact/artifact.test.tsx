import { mainProcess } from '@renderer/services/testing'

import { beforeEach, describe, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'

import { CodeStyleProvider } from '../code/CodeStyleProvider'
import { ChatMarkdown } from '../markdown/ChatMarkdown'
import { decodeCssEscapes, htmlArtifactRequiresUserConsent } from './consentRule'

describe('a page asks before it is shown when it', () => {
  it.each([
    ['runs a script', '<p>a</p><script>1</script>'],
    ['goes elsewhere', '<meta http-equiv="Refresh" content="0;url=a">'],
    ['hears of events', '<p ONCLICK="a()">a</p>'],
    ['has an attribute that begins like an event', '<p only>a</p>'],
    ['links to a script', '<a href="java\nscript:a()">a</a>'],
    ['loads a picture', '<img src="//a.example/b.png">'],
    ['loads a picture of several', '<img srcset="a.png 1x, https://a.example/b.png 2x">'],
    ['refers to a drawing elsewhere', '<svg><use xlink:href="https://a.example/#b"/></svg>'],
    ['loads by style', '<p style="background: url(https://a.example)">a</p>'],
    ['loads by a hidden name', '<style>p { background: \\75rl("https://a.example") }</style>'],
    ['brings in styles', '<style>@import "https://a.example/a.css"</style>'],
    ['holds another page', '<iframe srcdoc="a"></iframe>'],
    ['hides a script in a template', '<template><script>1</script></template>'],
  ])('%s', (_, html) => expect(htmlArtifactRequiresUserConsent(html)).toBe(true))

  it('and not otherwise', () => {
    for (const html of [
      ' \n',
      '<!doctype html><title>A</title><style>p { color: red; background: url(#a) }</style><h1>A</h1>',
      '<meta http-equiv="content-type" content="text/html"><p style="color: red">a</p>',
      '</style><p>url(https://a.example)</p>',
      '<a href="https://a.example">a</a><img src="data:image/png;base64,AA==">',
      `<style>p { background: url("data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'/>") }</style>`,
    ]) {
      expect(htmlArtifactRequiresUserConsent(html)).toBe(false)
    }
  })
})

it('reads CSS as browsers do', () => {
  expect(decodeCssEscapes('\\75 rl \\0 \\110000 a\\\nb \\"')).toBe('url \uFFFD\uFFFDab "')
})

const added = vi.fn()
beforeEach(() => {
  added.mockClear()
  mainProcess.answer<{ html: string }>('guest.add', (input) => {
    added(input)
    return 'data:text/html,'
  })
})

const show = (content: string, status = 'success') =>
  renderUi(
    <CodeStyleProvider>
      <ChatMarkdown block={{ id: 'a', status, content }} inlineHtmlPreviewMode />
    </CodeStyleProvider>,
  )

const active = '<title>My page</title><script>1</script>'

it('runs a page once the user has agreed to exactly that page', async () => {
  const screen = await show(`Here:\n\n\`\`\`html\n${active}\n\`\`\``)
  const run = page.getByRole('button', { name: 'Run page' })
  await expect.element(run).toBeVisible()
  expect(added).not.toHaveBeenCalled()
  await run.click()
  await vi.waitFor(() => expect(added).toHaveBeenCalledWith({ html: active, hasNetwork: true }))

  await page.getByRole('button', { name: 'Open large view' }).click()
  await vi.waitFor(() => expect(document.querySelectorAll('iframe')).toHaveLength(2))
  expect(page.getByRole('dialog').getByRole('button', { name: 'Run page' }).query()).toBeNull()
  await screen.unmount()
})

it('shows a page without scripts at once, without network, and exactly as it was written', async () => {
  const html = '<!doctype html>\n<html>\n\n<h1>A \\(b\\)</h1>\n\n</html>'
  await show(`Here:\n\n${html}\n\nafter`)
  await vi.waitFor(() => expect(added).toHaveBeenCalledOnce())
  const [[shown]] = added.mock.calls
  expect(shown.hasNetwork).toBe(false)
  expect(shown.html.replace(/<meta http-equiv="Content-Security-Policy"[^>]*>/, '')).toBe(html)
})
