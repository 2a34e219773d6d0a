import { MockLanguageModelV4 } from 'ai/test'
import { describe, expect, it } from 'vitest'

import { composeHooks } from './hooks'
import { PluginEngine } from './PluginEngine'
import type { AiPlugin } from './plugins'

const model = new MockLanguageModelV4({ modelId: 'small' })
const resolver: AiPlugin = { name: 'resolver', enforce: 'post', resolveModel: () => model }

describe('plugins', () => {
  it('change a request in their order: first, without a wish, last', async () => {
    const add = (letter: string, enforce?: 'pre' | 'post'): AiPlugin => ({
      name: letter,
      ...(enforce && { enforce }),
      transformParams: ({ text }) => ({ text: `${text as string}${letter}` }),
    })
    const engine = new PluginEngine('mine', [add('d', 'post'), add('b'), add('a', 'pre'), add('c'), resolver])
    const ask = (called: unknown, params: object) => [called, params]
    const answer = await engine.executeWithPlugins('generateText', { model: 'small', text: '' }, ask)
    expect(answer).toEqual([model, { text: 'abcd' }])
  })

  it('may ask again, but not for ever', async () => {
    const again: AiPlugin = {
      name: 'again',
      transformResult: (result, context) =>
        context.recursiveDepth < 2 ? context.recursiveCall({ round: context.recursiveDepth + 1 }) : result,
    }
    const ask = (_model: unknown, params: object) => params
    const engine = new PluginEngine('mine', [again, resolver])
    expect(await engine.executeWithPlugins('generateText', { model: 'small' }, ask)).toEqual({ round: 2 })

    const endless: AiPlugin = { name: 'endless', transformResult: (_, context) => context.recursiveCall({}) }
    const failure = new PluginEngine('mine', [endless, resolver]).executeWithPlugins(
      'generateText',
      { model: 'small' },
      ask,
    )
    await expect(failure).rejects.toMatchObject({ code: 'RECURSIVE_DEPTH_EXCEEDED' })
  })

  it('hear of a failure, which stays the same', async () => {
    const heard: unknown[] = []
    const listener: AiPlugin = { name: 'listener', onError: (error) => void heard.push(error) }
    const engine = new PluginEngine('mine', [listener])
    const failure = engine.executeWithPlugins('generateText', { model: 'nobody' }, () => undefined)
    await expect(failure).rejects.toMatchObject({ message: 'Failed to resolve model: nobody' })
    expect(heard).toMatchObject([{ code: 'MODEL_RESOLUTION_FAILED' }])
  })
})

describe('hooks of several observers', () => {
  it('go on when one of them fails', async () => {
    const heard: string[] = []
    const hooks = composeHooks([
      {
        onStart: () => {
          throw new Error('Not me')
        },
        onError: () => 'retry',
      },
      { onStart: () => void heard.push('second'), onError: () => undefined },
    ])
    await hooks.onStart!()
    expect(heard).toEqual(['second'])
    expect(await hooks.onError!({ error: 1 })).toBe('retry')
  })

  it('prepare a step one after the other', async () => {
    const message = (content: string) => ({ role: 'user' as const, content })
    const hooks = composeHooks([
      { prepareStep: () => ({ messages: [message('short')], toolChoice: 'none' }) },
      {},
      { prepareStep: ({ messages }) => ({ messages: [...messages, message('more')] }) },
    ])
    expect(await hooks.prepareStep!({ messages: [message('long')] } as never)).toEqual({
      toolChoice: 'none',
      messages: [message('short'), message('more')],
    })
  })
})
