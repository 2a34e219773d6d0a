import { expect, it } from 'vitest'

import { downloadAssistantFile } from './assistantFiles'
import { RemoteContentTooLargeError } from './remoteFetch'

const never = () => Promise.reject(new Error('Nobody may be asked'))
const file = 'https://gist.githubusercontent.com/ann/1/raw/all.json'

it.each([
  ['no address', 'invalid_url'],
  ['http://gitlab.com/a/b/-/raw/main/all.json', 'unsupported_protocol'],
  ['https://example.com/all.json', 'invalid_url'],
  ['https://evil.gitlab.com/all.json', 'invalid_url'],
  ['https://gitlab.com@example.com/all.json', 'invalid_url'],
  ['https://gitlab.com:8443/all.json', 'invalid_url'],
  ['https://ann:secret@gitlab.com/all.json', 'invalid_url'],
])('asks nobody for %s', async (url, failure) => {
  expect(await downloadAssistantFile(url, never)).toEqual({ failure })
})

it('follows no redirect, counts bytes, and says what went wrong', async () => {
  const download = (answer: () => Promise<string>) =>
    downloadAssistantFile(` ${file}\n`, (url, { maxRedirects = 0, maxBytes = Infinity } = {}) => {
      expect([url, maxRedirects, maxBytes]).toEqual([file, 0, 5 * 1024 ** 2])
      return answer()
    })
  const refuse = (error: Error) => download(() => Promise.reject(error))
  expect(await download(async () => '[]')).toEqual({ text: '[]' })
  expect(await refuse(new RemoteContentTooLargeError('5 MB'))).toEqual({ failure: 'response_too_large' })
  expect(await refuse(new DOMException('Late', 'TimeoutError'))).toEqual({ failure: 'timeout' })
  expect(await refuse(new Error('HTTP error: 302'))).toEqual({ failure: 'fetch_failed' })
})
