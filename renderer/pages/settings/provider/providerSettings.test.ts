import { DataApiErrorFactory } from '@shared/data/api/errors'
import { MODEL_IN_USE_AS_DEFAULT_REASON, type Model, type UniqueModelId } from '@shared/data/model'
import type { ApiKeyEntry, Provider } from '@shared/data/provider'
import { testModel } from '@tests/support/testModel'
import { describe, expect, it } from 'vitest'

import { parseHeadersJsonDraft } from './connection/headers'
import { mergeEndpointConfigs, replaceEndpointConfigDomain, validateApiHost } from './connection/endpoints'
import { toApiKeyEntries, validateApiKey } from './connection/keyList'
import { buildSubmit, followTypedUrl, type ProviderDraft } from './editor/submitValue'
import { groupProvidersByPreset, membersOf, reorderProviderBlocks } from './list/providerBlocks'
import { deleteModelsSkippingDefaults } from './models/deleteModels'
import {
  applyModelPurpose,
  buildModelCapabilities,
  buildModelInputModalities,
  getInitialModelClassification,
  splitModelIds,
  toPurposeFields,
} from './models/modelClassification'
import {
  filterProviderSettingModelsByKeywords,
  groupModels,
  UNGROUPED_MODEL_GROUP_KEY,
} from './models/modelFilters'
import { parseVertexAIServiceAccountJson } from './panels/vertexServiceAccount'

describe('the list of providers', () => {
  const providers = ['a:p', 'b', 'c:p', 'd'].map((text) => {
    const [id, presetProviderId] = text.split(':')
    return { id: id!, ...(presetProviderId && { presetProviderId }) }
  })
  const blocks = (list = providers) =>
    groupProvidersByPreset(list).map((entry) => ({ providerIds: membersOf(entry).map(({ id }) => id) }))

  it('keeps the accounts of one service together', () => {
    expect(blocks().map(({ providerIds }) => providerIds.join(''))).toEqual(['ac', 'b', 'd'])
  })

  it.each([
    [0, 1, 'bacd'],
    [2, 0, 'dabc'],
    [1, 1, 'abcd'],
    [0, 7, 'abcd'],
  ])('moves block %i to the place of %i', (oldIndex, newIndex, expected) => {
    const moved = reorderProviderBlocks({ providers, items: blocks(), oldIndex, newIndex })
    expect(moved.map(({ id }) => id).join('')).toBe(expected)
    if (expected === 'abcd') expect(moved).toBe(providers)
  })
})

describe('keys', () => {
  const key = (id: string, text: string, isEnabled = true): ApiKeyEntry => ({
    id,
    key: text,
    isEnabled,
    label: id,
  })

  it('keep their records, and hand them on when they are replaced', () => {
    const keys = [key('A', ' k1 '), key('B', 'k2'), key('C', 'off', false)]
    const entries = toApiKeyEntries('k2, new', { keys })
    expect(entries.map(({ id, key: text }) => `${id}=${text}`)).toEqual(['B=k2', 'A=new', 'C=off'])
    expect(toApiKeyEntries('', { keys }).map(({ id }) => id)).toEqual(['C'])
  })

  it.each([
    ['  ', { isValid: false, error: 'empty' }],
    [' k ', { isValid: false, error: 'twice' }],
    ['other', { isValid: true }],
  ])('"%s" is judged', (text, expected) => {
    expect(validateApiKey(text, ['k'], 'empty', 'twice')).toEqual(expected)
  })
})

describe('endpoints and headers', () => {
  it.each([
    ['https://h', true],
    ['   ', true],
    ['http://h/v2#', true],
    ['ftp://h', false],
    ['not a url', false],
  ])('"%s" may be an address: %s', (host, isValid) => {
    expect(validateApiHost(host)).toBe(isValid)
  })

  it('change alone', () => {
    const existing = {
      'openai-responses': { baseUrl: 'b' },
      'ollama-chat': { baseUrl: 'c', adapterFamily: 'x' },
    }
    expect(
      mergeEndpointConfigs(existing, {
        'openai-responses': { baseUrl: ' ' },
        'ollama-chat': { baseUrl: '' },
      }),
    ).toEqual({ 'ollama-chat': { adapterFamily: 'x' } })
    expect(
      replaceEndpointConfigDomain(
        { 'openai-responses': { baseUrl: 'https://old.example/v1' }, 'ollama-chat': { baseUrl: 'odd' } },
        'new.example',
      ),
    ).toEqual({
      'openai-responses': { baseUrl: 'https://new.example/v1' },
      'ollama-chat': { baseUrl: 'odd' },
    })
  })

  it.each([
    ['  ', { ok: true, headers: {} }],
    ['{" X-A ": 1, "": "v", "B": null}', { ok: true, headers: { 'X-A': '1', B: '' } }],
    ['[1]', { ok: false }],
    ['null', { ok: false }],
    ['{"a": {"b": 1}}', { ok: false }],
    ['{', { ok: false }],
  ])('reads the headers %s', (text, expected) => {
    expect(parseHeadersJsonDraft(text)).toEqual(expected)
  })
})

describe('a new provider', () => {
  const draft: ProviderDraft = {
    name: ' Mine ',
    baseUrl: ' https://own ',
    apiKey: ' ',
    logo: undefined,
    stagedFile: undefined,
    logoDirty: false,
    endpointUrls: { 'anthropic-messages': 'https://a', 'openai-image-edit': ' ' },
    preferredChatEndpoint: 'openai-chat-completions',
    secondaryUrls: {},
  }

  it('of one’s own chats where it has an address', () => {
    expect(buildSubmit({ kind: 'create-custom' }, draft)).toEqual({
      mode: 'create',
      name: 'Mine',
      defaultChatEndpoint: 'anthropic-messages',
      endpointConfigs: { 'anthropic-messages': { baseUrl: 'https://a' } },
      authConfig: { type: 'api-key' },
    })
    expect(followTypedUrl({ ...draft, endpointUrls: {} })).toBe('openai-chat-completions')
  })

  it('takes no secrets from the one that it copies', () => {
    const source = (fields: Partial<Provider>) =>
      ({ id: 'x', presetProviderId: 'x', authType: 'api-key', ...fields }) as Provider
    const submit = (fields: Partial<Provider>) =>
      buildSubmit({ kind: 'duplicate', source: source(fields) }, { ...draft, apiKey: 'k' })
    expect(submit({ authType: 'iam-aws' })).toEqual({
      mode: 'create',
      name: 'Mine',
      defaultChatEndpoint: 'openai-chat-completions',
      presetProviderId: 'x',
      authConfig: { type: 'iam-aws', region: '' },
    })
    const { endpointConfigs } = submit({ presetProviderId: 'new-api' }) as { endpointConfigs: object }
    expect(Object.keys(endpointConfigs)).toHaveLength(5)
  })

  it('sends a logo only when it was changed', () => {
    const edit = (part: Partial<ProviderDraft>) =>
      buildSubmit({ kind: 'edit', provider: {} as Provider }, { ...draft, ...part })?.logo
    expect(edit({})).toBeUndefined()
    expect(edit({ logoDirty: true })).toEqual({ kind: 'default' })
    expect(edit({ logoDirty: true, logo: 'icon:groq' })).toEqual({ kind: 'key', key: 'icon:groq' })
  })
})

describe('models', () => {
  it('are deleted but for the defaults', async () => {
    const defaults = ['p::b', 'p::c/d']
    const requests: string[][] = []
    const skipped = await deleteModelsSkippingDefaults(
      ['p::a', 'p::b', 'p::c/d'] as UniqueModelId[],
      (ids) => {
        requests.push(ids)
        const used = ids.find((id) => defaults.includes(id))
        if (!used) return Promise.resolve()
        const operation = `delete model ${used.replace('::', '/')}`
        return Promise.reject(DataApiErrorFactory.invalidOperation(operation, MODEL_IN_USE_AS_DEFAULT_REASON))
      },
    )
    expect([...skipped]).toEqual(defaults)
    expect(requests.at(-1)).toEqual(['p::a'])
    const failing = () => Promise.reject(new Error('locked'))
    await expect(deleteModelsSkippingDefaults(['p::a'], failing)).rejects.toThrow('locked')
  })

  it('stand in groups, and the best matches first', () => {
    const models = [
      testModel('gpt-4o-mini', { group: 'Mine' }),
      testModel('solo', { group: 'undefined' }),
      testModel('vendor/x', { group: 'mine', description: 'like gpt' }),
    ]
    expect(Object.keys(groupModels(models))).toEqual(['gpt-4o', UNGROUPED_MODEL_GROUP_KEY, 'vendor'])
    const byOwnGroup = groupModels(models, true, { preferModelGroup: true })
    expect(Object.keys(byOwnGroup)).toEqual(['Mine', 'mine', 'vendor'])
    const found = filterProviderSettingModelsByKeywords('gpt', models.toReversed())
    expect(found.map(({ name }) => name)).toEqual(['gpt-4o-mini', 'vendor/x'])
    expect(splitModelIds(' a，b, a ')).toEqual(['a', 'b'])
  })

  it('keep their input where it belongs', () => {
    const model = testModel('m', { capabilities: ['image-recognition', 'file-input', 'rerank'] })
    const classification = { ...getInitialModelClassification(model), primaryType: 'text' as const }
    expect(buildModelCapabilities(model.capabilities, classification)).toEqual(['file-input'])
    expect(buildModelInputModalities(['text'], classification)).toEqual(['text', 'image'])
  })

  it('become painters and go back', () => {
    const chat: Model = testModel('m', { endpointTypes: ['openai-responses'], inputModalities: ['text'] })
    const painter = applyModelPurpose(toPurposeFields(chat), 'image-edit')
    expect(painter).toEqual({
      endpointTypes: ['openai-image-edit'],
      capabilities: ['image-generation'],
      inputModalities: ['text', 'image'],
      outputModalities: ['image'],
    })
    expect(applyModelPurpose(painter, 'chat')).toEqual({
      endpointTypes: ['openai-chat-completions'],
      capabilities: [],
      inputModalities: ['text'],
      outputModalities: [],
    })
  })
})

it.each([
  [
    '\uFEFF {"private_key": "k", "client_email": "e", "project_id": "p"} ',
    { privateKey: 'k', clientEmail: 'e', projectId: 'p' },
  ],
  ['{"private_key": "k"}', undefined],
  ['[{"private_key": "k", "client_email": "e"}]', undefined],
])('reads the service account %s', (text, expected) => {
  expect(parseVertexAIServiceAccountJson(text)).toEqual(expected)
})
