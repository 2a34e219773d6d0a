import Anthropic from '@anthropic-ai/sdk'
import { GoogleGenAI } from '@google/genai'
import OpenAI from 'openai'
import { describe, expect, it } from 'vitest'

import { SERVICES, type Service, testGateway } from '@tests/support/testGateway'

/** A red dot. */
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFCAYAAACNbyblAAAAHElEQVQI12P4//8/w38GIAXDIBKE0DHxgljNBAAO9TXL0Y4OHwAAAABJRU5ErkJggg=='

interface Turn {
  text: string
  thoughts?: string
  calls: { name: string; input: unknown }[]
}

interface Address {
  baseURL: string
  apiKey: string
}

const ask = 'What is on it?'
const schema = { type: 'object' as const, properties: { query: { type: 'string' as const } } }
const tool = { name: 'search.web', description: 'Searches the web' }

const CLIENTS: Record<string, (address: Address, model: string) => Promise<[Turn, Turn]>> = {
  'openai, chat completions': async (address, model) => {
    const client = new OpenAI({ ...address, baseURL: `${address.baseURL}/v1`, maxRetries: 0 })
    const tools = [{ type: 'function' as const, function: { ...tool, parameters: schema } }]
    const image_url = { url: `data:image/png;base64,${PICTURE}` }
    const messages: OpenAI.ChatCompletionMessageParam[] = [
      { role: 'system', content: 'Be brief' },
      {
        role: 'user',
        content: [
          { type: 'text', text: ask },
          { type: 'image_url', image_url },
        ],
      },
    ]
    const turn = async (): Promise<Turn> => {
      let thoughts = ''
      const stream = client.chat.completions.stream({ model, messages, tools, reasoning_effort: 'high' })
      stream.on('chunk', ({ choices }) => {
        thoughts += (choices[0]?.delta as { reasoning_content?: string } | undefined)?.reasoning_content ?? ''
      })
      const { message } = (await stream.finalChatCompletion()).choices[0]!
      const calls = (message.tool_calls ?? []) as OpenAI.ChatCompletionMessageFunctionToolCall[]
      messages.push(message)
      for (const { id } of calls) messages.push({ role: 'tool', tool_call_id: id, content: 'A red dot' })
      return {
        text: message.content ?? '',
        thoughts,
        calls: calls.map((call) => ({
          name: call.function.name,
          input: JSON.parse(call.function.arguments),
        })),
      }
    }
    return [await turn(), await turn()]
  },

  'openai, responses': async (address, model) => {
    const client = new OpenAI({ ...address, baseURL: `${address.baseURL}/v1`, maxRetries: 0 })
    const tools = [{ type: 'function' as const, ...tool, parameters: schema, strict: false }]
    const input: OpenAI.Responses.ResponseInput = [
      {
        role: 'user',
        content: [
          { type: 'input_text', text: ask },
          { type: 'input_image', image_url: `data:image/png;base64,${PICTURE}`, detail: 'auto' },
        ],
      },
    ]
    const turn = async (): Promise<Turn> => {
      const stream = client.responses.stream({
        model,
        instructions: 'Be brief',
        input,
        tools,
        reasoning: { effort: 'high' },
      })
      const { output, output_text: text } = await stream.finalResponse()
      const calls = output.filter((item) => item.type === 'function_call')
      input.push(...(output as OpenAI.Responses.ResponseInput))
      for (const { call_id } of calls) {
        input.push({ type: 'function_call_output', call_id, output: 'A red dot' })
      }
      return { text, calls: calls.map((call) => ({ name: call.name, input: JSON.parse(call.arguments) })) }
    }
    return [await turn(), await turn()]
  },

  anthropic: async (address, model) => {
    const client = new Anthropic({ ...address, maxRetries: 0 })
    const tools = [{ ...tool, input_schema: schema }]
    const source = { type: 'base64' as const, media_type: 'image/png' as const, data: PICTURE }
    const messages: Anthropic.MessageParam[] = [
      {
        role: 'user',
        content: [
          { type: 'text', text: ask },
          { type: 'image', source },
        ],
      },
    ]
    const thinking = { type: 'enabled' as const, budget_tokens: 2000 }
    const turn = async (): Promise<Turn> => {
      const options = { model, max_tokens: 8000, system: 'Be brief', messages, tools, thinking }
      const { content } = await client.messages.stream(options).finalMessage()
      const calls = content.filter((block) => block.type === 'tool_use')
      messages.push({ role: 'assistant', content })
      messages.push({
        role: 'user',
        content: calls.map(({ id }) => ({ type: 'tool_result', tool_use_id: id, content: 'A red dot' })),
      })
      return {
        text: content.flatMap((block) => (block.type === 'text' ? block.text : [])).join(''),
        thoughts: content.flatMap((block) => (block.type === 'thinking' ? block.thinking : [])).join(''),
        calls,
      }
    }
    return [await turn(), await turn()]
  },

  gemini: async ({ baseURL: baseUrl, apiKey }, model) => {
    const client = new GoogleGenAI({ apiKey, httpOptions: { baseUrl } })
    const contents: object[] = [
      { role: 'user', parts: [{ text: ask }, { inlineData: { mimeType: 'image/png', data: PICTURE } }] },
    ]
    const turn = async (): Promise<Turn> => {
      const parts: import('@google/genai').Part[] = []
      const stream = await client.models.generateContentStream({
        model,
        contents,
        config: {
          systemInstruction: 'Be brief',
          tools: [{ functionDeclarations: [{ ...tool, parametersJsonSchema: schema }] }],
          thinkingConfig: { includeThoughts: true },
        },
      })
      for await (const { candidates } of stream) parts.push(...(candidates?.[0]?.content?.parts ?? []))
      const calls = parts.flatMap(({ functionCall }) => functionCall ?? [])
      contents.push({ role: 'model', parts })
      contents.push({
        role: 'user',
        parts: calls.map(({ name }) => ({ functionResponse: { name, response: { output: 'A red dot' } } })),
      })
      const textOf = (isThought: boolean) =>
        parts.flatMap(({ text, thought = false }) => (thought === isThought ? (text ?? []) : [])).join('')
      return {
        text: textOf(false),
        thoughts: textOf(true),
        calls: calls.map(({ name = '', args }) => ({ name, input: args })),
      }
    }
    return [await turn(), await turn()]
  },
}

describe.each(Object.keys(SERVICES) as Service[])('with a model behind %s', (service) => {
  it.each(Object.keys(CLIENTS))(
    '%s streams text and thoughts, sees pictures and runs tools',
    async (client) => {
      const { server, gateway, addModel, address } = await testGateway()
      await gateway.start()
      const model = addModel(service)
      server.next(
        ({ call }) => ({
          reasoning: 'Let me look.',
          text: 'One moment.',
          toolCalls: [{ name: call!.tools[0]!, input: { query: 'dot' } }],
        }),
        { text: 'It is red.' },
      )
      const [first, second] = await CLIENTS[client]!(address(), model)
      const isMute = client === 'openai, responses'
      expect(first).toEqual({
        text: 'One moment.',
        ...(!isMute && { thoughts: 'Let me look.' }),
        calls: [expect.objectContaining({ name: 'search.web', input: { query: 'dot' } })],
      })
      expect(second).toMatchObject({ text: 'It is red.', calls: [] })
      expect(JSON.stringify(server.requests[0]!.body)).toContain(PICTURE)
      expect(server.requests[1]!.call).toMatchObject({ isToolAnswer: true, prompt: /A red dot/ })
    },
  )
})
