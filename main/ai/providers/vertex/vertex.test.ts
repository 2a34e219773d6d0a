import { createVerify, generateKeyPairSync } from 'node:crypto'

import { afterEach, expect, it, vi } from 'vitest'

import { extensionRegistry } from '../extensions/core'
import { VertexAiService } from './VertexAiService'

const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
const account = {
  clientEmail: 'me@example.com',
  privateKey: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString().replaceAll('\n', '\\n'),
}

/** Google's side: takes what is signed with the account's key, hands out tokens and refuses all calls. */
function serveGoogle() {
  const asked: { url: string; authorization: string | null }[] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const { host, href: url } = new URL(input as URL)
    asked.push({ url, authorization: new Headers(init?.headers).get('authorization') })
    if (host !== 'oauth2.googleapis.com') return new Response(null, { status: 400 })
    const assertion = new URLSearchParams(await new Response(init?.body).text()).get('assertion') ?? ''
    const [head, claims, signature = ''] = assertion.split('.')
    const isSigned = createVerify('RSA-SHA256')
      .update(`${head}.${claims}`)
      .verify(publicKey, signature, 'base64url')
    const status = isSigned ? 200 : 400
    return Response.json(
      isSigned ? { access_token: 'token', expires_in: 3600 } : { error: 'invalid_grant' },
      { status },
    )
  })
  return asked
}
afterEach(() => vi.restoreAllMocks())

it('signs in with a service account once, and again after a refusal', async () => {
  const asked = serveGoogle()
  const service = new VertexAiService()
  const access = { projectId: 'p', serviceAccount: account }
  expect(await service.getAuthHeaders(access)).toMatchObject({ authorization: 'Bearer token' })
  expect(await service.getAccessToken(access)).toBe('token')
  expect(asked).toHaveLength(1)

  service.clearAuthCache('p')
  const stranger = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey
  const wrong = { ...account, privateKey: stranger.export({ type: 'pkcs8', format: 'pem' }).toString() }
  const refused = service.getAuthHeaders({ projectId: 'p', serviceAccount: wrong })
  await expect(refused).rejects.toThrow(/^Failed to authenticate with service account: .*invalid_grant/)
  expect(await service.getAuthHeaders(access)).toMatchObject({ authorization: 'Bearer token' })
  await expect(service.getAuthHeaders({ projectId: 'p' })).rejects.toThrow('credentials are required')
})

const settings = {
  project: 'p',
  location: 'eu',
  googleCredentials: {
    ...account,
    privateKey: new VertexAiService().formatPrivateKey(account.privateKey),
  },
}

it.each(['google-vertex', 'google-vertex-anthropic', 'google-vertex-maas'])(
  '%s calls models with the account',
  async (id) => {
    const asked = serveGoogle()
    const provider = await extensionRegistry.createProvider(id, settings)
    const prompt = [{ role: 'user' as const, content: [{ type: 'text' as const, text: 'Hi' }] }]
    await expect(provider.languageModel('m').doGenerate({ prompt })).rejects.toThrow()
    expect(asked.map(({ authorization }) => authorization)).toEqual([null, 'Bearer token'])
  },
)

it('has Imagen draw there, too', async () => {
  const asked = serveGoogle()
  const provider = await extensionRegistry.createProvider('google-vertex', {
    ...settings,
    project: 'painter',
  })
  const options = { prompt: 'A fox', n: 1, size: undefined, aspectRatio: undefined, seed: undefined }
  const more = { providerOptions: {}, files: undefined, mask: undefined }
  const drawing = provider.imageModel('imagen-4.0-generate-001').doGenerate({ ...options, ...more })
  await expect(drawing).rejects.toThrow()
  expect(asked.at(-1)).toEqual({
    url: 'https://aiplatform.eu.rep.googleapis.com/v1beta1/projects/painter/locations/eu/publishers/google/models/imagen-4.0-generate-001:predict',
    authorization: 'Bearer token',
  })
})
