import { mainProcess } from '@renderer/services/testing'

import { expect, it, onTestFinished, vi } from 'vitest'

import { API_KEY_OAUTH_LAUNCHERS, isSameService, oauthWithPPIO } from './apiKeySignIns'

const PAGE = 'https://account.example.com/sign-in?client_id=mine'

/** A frame stands in for the window that a page would open. */
function openFrame() {
  const frame = document.body.appendChild(document.createElement('iframe'))
  onTestFinished(() => frame.remove())
  const popup = frame.contentWindow!
  const open = vi.spyOn(window, 'open').mockReturnValue(popup)
  onTestFinished(() => open.mockRestore())
  const post = (data: unknown, { source = popup as Window, origin = new URL(PAGE).origin } = {}) =>
    window.dispatchEvent(new MessageEvent('message', { data, source, origin }))
  return { open, post, close: vi.spyOn(popup, 'close') }
}

const secretKey = [{ secretKey: 'the-key' }]
const encrypted = { key: 'mine_callback', data: { iv: 'iv', encryptedData: 'sealed' } }

it.each([
  ['silicon', secretKey],
  ['aionly', secretKey],
  ['302ai', { data: { apikey: 'the-key' } }],
  ['aihubmix', encrypted],
])('takes the key of %s from its window alone, once', async (service, answer) => {
  mainProcess.answer('oauth.read_answer', ({ encryptedData }: { encryptedData: string }) =>
    encryptedData === 'sealed' ? 'the-key' : null,
  )
  const { post, close } = openFrame()
  const setKey = vi.fn<(key: string) => void>()
  await API_KEY_OAUTH_LAUNCHERS[service]!(PAGE, setKey)
  post(answer, { source: window })
  post(answer, { origin: 'https://example.org' })
  for (const other of [null, 'text', [], [{}], { data: {} }, { key: 'other_callback', data: encrypted.data }])
    post(other)
  await new Promise((resolve) => setTimeout(resolve))
  expect(setKey).not.toHaveBeenCalled()
  post(answer)
  await vi.waitFor(() => expect(setKey).toHaveBeenCalledWith('the-key'))
  expect(close).toHaveBeenCalled()
  post(answer)
  await new Promise((resolve) => setTimeout(resolve))
  expect(setKey).toHaveBeenCalledTimes(1)
})

it('exchanges the code that PPIO sends back over a link, if it belongs to this sign-in', async () => {
  mainProcess.answer('oauth.read_answer', ({ code }: { code: string }) => `key for ${code}`)
  const { open } = openFrame()
  const setKey = vi.fn<(key: string) => void>()
  const comeBack = (query: string) => {
    const url = `zentristudio://?${query}`
    mainProcess.emit('navigation.protocol_data', { url, params: {} })
  }
  const begin = () => {
    const flow = oauthWithPPIO(PAGE, setKey)
    return { flow, state: new URL(String(open.mock.lastCall![0])).searchParams.get('state')! }
  }
  const refused = begin()
  comeBack(`state=${refused.state}`)
  await expect(refused.flow).rejects.toThrow('No authorization code received')

  const good = begin()
  mainProcess.emit('navigation.protocol_data', { url: 'zentristudio://nutstore?s=1', params: {} })
  comeBack('code=planted&state=other')
  comeBack(`code=good&state=${good.state}`)
  await good.flow
  expect(setKey.mock.calls).toEqual([['key for good']])
})

it('knows the hosts of a service', () => {
  const from = (origin: string) => isSameService(origin, 'https://account.service.com/x')
  const own = ['https://account.service.com', 'https://cloud.service.com']
  const foreign = [
    'http://account.service.com',
    'https://service.com.org',
    'https://myservice.com',
    'null',
    '',
  ]
  expect([...own, ...foreign].filter(from)).toEqual(own)
})
