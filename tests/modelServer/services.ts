import { z } from 'zod'

import { RefusalError } from './answer.ts'
import type { ThoughtsIn, WireRequest } from './dialect.ts'
import { signatureAt } from './dialects/anthropic.ts'
import { sealFor } from './dialects/openaiResponses.ts'
import { sizeOfPicture } from './pictures.ts'

/**
 * What single services refuse where others take it, in their own words: a row a service, by the id of its preset. The
 * server plays one of them when it is started with `as`, and at the address `/playing/<id>` whichever is named.
 */

/** One thing that a service is particular about. */
interface Habit {
  /** The places it looks at: "*" is each member, "**" all that lies below. The request's headers stand beside its body. */
  at: string
  /** What it takes there. Absent: nothing. */
  takes?: z.ZodType
  /** Absent: with every model. */
  models?: RegExp
  /** "{at}" is the place, "{value}" what stands there, "{model}" the model, "{*}" the number of the first member. */
  says: string
  /** Absent: 400. */
  status?: number
}

/** An object in which these members are missing or empty. */
const without = (...names: string[]) =>
  z.looseObject(
    Object.fromEntries(names.map((name) => [name, z.union([z.undefined(), z.tuple([])]).optional()])),
  )
/** An object that has this member, as it is given. */
const having = (name: string, value: z.ZodType = z.unknown()) =>
  z.looseObject({ [name]: value }).refine((record) => record[name] !== undefined)
const not = (schema: z.ZodType) => z.unknown().refine((value) => !schema.safeParse(value).success)
const isFilled = z.string().min(1)

const unknownFields = (says: string, places: string[], more: Partial<Habit> = {}): Habit[] =>
  places.map((at) => ({ at, says, ...more }))

const CHAT_TOOLS = 'tools.*.function.parameters'
const GPT_5_4 = /gpt-(?:5\.[4-9]|[6-9])/
const GPT_5_5 = /gpt-(?:5\.[5-9]|[6-9])/
const OPENAI_THINKS = /(?:^|\/)(?:o\d|gpt-[5-9](?!.*chat))/
const NO_TOOLS_WHILE_THINKING =
  'Function tools with reasoning_effort are not supported for {model} in /v1/chat/completions. Please use /v1/responses instead.'

const tooManyTools: Habit = {
  at: 'tools',
  takes: z.array(z.unknown()).max(128),
  says: "Invalid 'tools': array too long. Expected an array with maximum length 128.",
}

const openai: Habit[] = [
  {
    at: '',
    models: GPT_5_4,
    takes: z.union([
      without('messages'),
      without('tools'),
      without('reasoning_effort'),
      having('reasoning_effort', z.literal('none')),
    ]),
    says: NO_TOOLS_WHILE_THINKING,
  },
  {
    at: '',
    models: GPT_5_5,
    takes: z.union([without('messages'), without('tools'), having('reasoning_effort', z.literal('none'))]),
    says: NO_TOOLS_WHILE_THINKING,
  },
  ...unknownFields("Unsupported parameter: '{at}' is not supported with this model.", ['max_tokens'], {
    models: OPENAI_THINKS,
  }),
  ...['temperature', 'top_p', 'presence_penalty', 'frequency_penalty'].map((name) => ({
    at: '',
    models: OPENAI_THINKS,
    takes: z.union([
      without(name),
      having('reasoning_effort', z.literal('none')),
      having('reasoning', having('effort', z.literal('none'))),
    ]),
    says: `Unsupported parameter: '${name}' is not supported with this model.`,
  })),
  ...[CHAT_TOOLS, 'tools.*.parameters'].flatMap((schema) => [
    {
      at: `${schema}.**`,
      takes: z.union([not(having('type', z.literal('array'))), having('items')]),
      says: 'Invalid schema for function: In context={at}, array schema missing items.',
    },
    {
      at: `${schema}.**`,
      takes: z.union([not(having('type', z.literal('object'))), having('properties')]),
      says: 'Invalid schema for function: In context={at}, object schema missing properties.',
    },
  ]),
  tooManyTools,
  {
    at: 'input.*.type',
    models: /gpt-(?:4|5.*chat)/,
    takes: not(z.literal('reasoning')),
    says: 'Reasoning input items can only be provided to a reasoning or computer use model. Remove reasoning items from your input and try again.',
  },
  {
    at: '',
    takes: z.unknown().refine((request) => {
      const { input, headers } = request as { input?: unknown; headers: WireRequest['headers'] }
      const thoughts = JSON.stringify(input)?.match(/(?<="encrypted_content":")[^"]+/g) ?? []
      return thoughts.every((seal) => seal === sealFor(headers))
    }),
    says: 'The encrypted content for item rs_1 could not be verified. Reason: Encrypted content organization_id did not match the target organization.',
  },
]

const CLAUDE_4_7 = /claude-(?:\w+-4[-.][7-9]|\w+-[5-9])/
const CLAUDE_5_1 = /claude-\w+-(?:5[-.][1-9]|[6-9])/
const CLAUDE_ALWAYS_THINKS = /claude-(?:opus-5[-.][5-9]|opus-[6-9]|fable)/

const boundThoughts: Habit = {
  at: '',
  models: CLAUDE_5_1,
  takes: z.union([
    without('messages'),
    having('thinking', having('block_binding', having('prefix_mismatch_behavior', z.literal('drop_block')))),
    z.unknown().refine(keepsItsThoughts),
  ]),
  says: 'Invalid `signature` in `thinking` block. The block is bound to a different conversation',
}

const claude: Habit[] = [
  boundThoughts,
  {
    at: 'tools.*.input_schema',
    takes: without('oneOf', 'anyOf', 'allOf'),
    says: '{at}: input_schema does not support oneOf, allOf, or anyOf at the top level',
  },
  ...['id', 'tool_use_id'].map((name) => ({
    at: `messages.*.content.*.${name}`,
    takes: z.string().regex(/^[a-zA-Z0-9_-]+$/),
    says: "{at}: String should match pattern '^[a-zA-Z0-9_-]+$'",
  })),
  {
    at: 'thinking.type',
    models: CLAUDE_ALWAYS_THINKS,
    takes: z.enum(['adaptive']),
    says: 'thinking.type.{value} is not supported for this model',
  },
  ...unknownFields('{at}: is not supported for this model', ['temperature', 'top_p', 'top_k'], {
    models: CLAUDE_4_7,
  }),
  {
    at: 'messages',
    models: CLAUDE_4_7,
    takes: z
      .array(z.unknown())
      .refine((messages) => having('role', z.literal('user')).safeParse(messages.at(-1)).success),
    says: 'This model does not support assistant message prefill. The conversation must end with a user message.',
  },
  {
    at: 'tool_choice.type',
    models: /claude-(?:opus-5-5|sonnet-5-5|fable-5-1)/,
    takes: z.enum(['auto', 'none']),
    says: 'tool_choice: {value} is not supported for this model',
  },
  {
    at: 'messages.*.content.**.source.media_type',
    takes: z.enum(['image/jpeg', 'image/png', 'image/gif', 'image/webp', 'application/pdf', 'text/plain']),
    says: "{at}: Input should be 'image/jpeg', 'image/png', 'image/gif' or 'image/webp'",
  },
  {
    at: 'messages.*.content.**',
    takes: z.union([
      not(having('type', z.literal('image'))),
      having('source', z.union([without('data'), having('data', z.string().max(5 * 1024 * 1024))])),
    ]),
    says: '{at}.source.base64: image exceeds 5 MB maximum',
  },
  {
    at: 'messages',
    takes: z.unknown().refine((messages) => {
      const sizes = JSON.stringify(messages).match(/(?<="media_type":"image\/\w+","data":")[^"]+/g) ?? []
      const limit = sizes.length > 20 ? 2000 : 8000
      return sizes.every((data) => Math.max(...sizeOfPicture(data)) <= limit)
    }),
    says: 'At least one of the image dimensions exceed max allowed size',
  },
  {
    at: '',
    takes: z.unknown().refine((request) => JSON.stringify(request).length <= 32 * 1024 * 1024),
    says: 'Request exceeds the maximum size',
    status: 413,
  },
]

/** Whoever passes Claude on knows only what stood in its API when they began. */
const relay: Habit[] = unknownFields('{at}: Extra inputs are not permitted', [
  'thinking.block_binding',
  'tools.*.eager_input_streaming',
])

const MISTRAL = /(?:^|[/.])(?:mistral|magistral|ministral|codestral|devstral|pixtral)/i

/** Whoever passes them on. */
const mistralModels: Habit[] = [
  ...['messages.*.tool_calls.*.id', 'messages.*.tool_call_id'].map((at) => ({
    at,
    models: MISTRAL,
    takes: z.string().regex(/^[a-zA-Z0-9]{9}$/),
    says: 'Tool call id was {value} but must be a-z, A-Z, 0-9, with a length of 9.',
  })),
  {
    at: 'messages',
    models: MISTRAL,
    takes: z
      .array(z.looseObject({ role: z.string() }))
      .refine((messages) =>
        messages.every(({ role }, at) => role !== 'user' || messages[at - 1]?.role !== 'tool'),
      ),
    says: "Unexpected role 'user' after role 'tool'",
  },
]

const moonshotSchema = `${CHAT_TOOLS}.**`
const NO_MOONSHOT_SCHEMA =
  'tools.function.parameters is not a valid moonshot flavored json schema, details: <{at}>'

const SERVICES: Record<string, readonly Habit[]> = {
  openai,
  'azure-openai': openai,
  anthropic: claude,
  'aws-bedrock': [...claude, ...relay],
  vertexai: [...claude, ...relay],
  gemini: [
    {
      at: 'generationConfig.thinkingConfig',
      takes: z.union([without('thinkingBudget'), without('thinkingLevel')]),
      says: 'You can only set one of thinking budget and thinking level.',
    },
    {
      at: 'generationConfig.thinkingConfig.thinkingBudget',
      models: /gemini-4/,
      says: 'Thinking budget is not supported for this model.',
    },
    {
      at: 'contents.*.parts.*.inlineData.mimeType',
      takes: z.string().regex(/^(?!image\/(?:gif|svg\+xml|bmp))/),
      says: 'Unsupported MIME type: {value}',
    },
  ],
  openrouter: [
    {
      at: 'messages.*',
      models: /gemini-(?:[3-9]|.*latest)/,
      takes: z.union([without('tool_calls'), not(without('reasoning_details'))]),
      says: 'Gemini models require OpenRouter reasoning details to be preserved in each request',
    },
    {
      at: 'reasoning',
      models: /gemini-(?:3.*pro|4)|gpt-5-pro|\/o\d|kimi-k3|glm-5\.3|minimax-m4/,
      takes: z.looseObject({
        effort: z
          .string()
          .regex(/^(?!none)/)
          .optional(),
        enabled: z.literal(true).optional(),
      }),
      says: 'Reasoning is mandatory for this endpoint and cannot be disabled.',
    },
  ],
  groq: [
    {
      at: 'messages.*.reasoning_content',
      says: "'messages.{*}' : for 'role:assistant' the following must be satisfied[('messages.{*}' : property 'reasoning_content' is unsupported)]",
    },
    ...unknownFields("property '{at}' is unsupported", ['logprobs', 'logit_bias', 'messages.*.name']),
    { at: 'n', takes: z.literal(1), says: "'n' : number must be at most 1" },
    ...unknownFields(
      'reasoning is not supported with this model',
      ['reasoning', 'reasoning_effort', 'reasoning_format'],
      { models: /llama|gemma|kimi/ },
    ),
  ],
  cerebras: unknownFields("property '{at}' is unsupported", [
    'messages.*.reasoning_content',
    'messages.*.name',
    'thinking',
    'enable_thinking',
    'reasoning',
  ]),
  mistral: [
    tooManyTools,
    ...unknownFields(
      '{"type":"extra_forbidden","loc":["body","{at}"],"msg":"Extra inputs are not permitted"}',
      [
        'messages.*.reasoning_content',
        'messages.*.name',
        'store',
        'max_completion_tokens',
        'thinking',
        'enable_thinking',
        'reasoning',
      ],
      { status: 422 },
    ),
  ],
  moonshot: [
    {
      at: 'messages.*',
      models: /kimi-(?:k2\.[5-9]|k[3-9]|k2-thinking)/,
      takes: z.union([without('tool_calls'), having('reasoning_content', isFilled)]),
      says: 'thinking is enabled but reasoning_content is missing in assistant tool call message at index {*}',
    },
    ...unknownFields('invalid {at}: only 1 is allowed for this model', ['temperature', 'top_p'], {
      models: /kimi-k(?:2\.[5-9]|[3-9])/,
    }),
    {
      at: '',
      takes: z.union([without('thinking'), without('reasoning_effort')]),
      says: "cannot specify both 'thinking' and 'reasoning_effort'",
    },
    {
      at: 'thinking.type',
      models: /kimi-k(?:2\.7-code|[3-9])/,
      takes: z.literal('enabled'),
      says: 'invalid thinking type: {value}',
    },
    {
      at: `${moonshotSchema}.properties.*`,
      takes: z.union(['type', '$ref', 'anyOf', 'oneOf', 'allOf'].map((name) => having(name))),
      says: NO_MOONSHOT_SCHEMA,
    },
    {
      at: moonshotSchema,
      takes: z.union([without('type'), without('anyOf', 'oneOf')]),
      says: NO_MOONSHOT_SCHEMA,
    },
    {
      at: moonshotSchema,
      takes: z.union([not(having('$ref', z.string())), z.strictObject({ $ref: z.string() })]),
      says: NO_MOONSHOT_SCHEMA,
    },
    { at: `${moonshotSchema}.items`, takes: not(z.array(z.unknown())), says: NO_MOONSHOT_SCHEMA },
    {
      at: moonshotSchema,
      takes: z.unknown().refine((node) => {
        const { required, properties = {} } = node as { required?: unknown; properties?: object }
        return !Array.isArray(required) || required.every((name) => Object.hasOwn(properties, String(name)))
      }),
      says: NO_MOONSHOT_SCHEMA,
    },
  ],
  deepseek: [
    {
      at: 'messages.*',
      takes: z.union([without('tool_calls'), having('reasoning_content', z.string())]),
      says: 'The `reasoning_content` in the thinking mode must be passed back to the API.',
    },
  ],
  dashscope: alibaba(),
  modelscope: alibaba(),
  minimax: minimax(),
  'minimax-global': minimax(),
  silicon: [
    {
      at: 'enable_thinking',
      models: /^(?!.*(?:qwen3|glm-[45]|deepseek-v[34]|hunyuan))/i,
      says: 'Value error, current model does not support parameter `enable_thinking`.',
    },
  ],
  perplexity: [
    {
      at: 'messages',
      takes: z.array(z.looseObject({ role: z.string() })).refine((messages) => {
        const roles = messages.map(({ role }) => role).filter((role) => role !== 'system')
        return roles.at(-1) !== 'assistant' && roles.every((role, at) => role !== roles[at + 1])
      }),
      says: 'After the (optional) system message(s), user or tool message(s) should alternate with assistant message(s).',
    },
  ],
  nvidia: unknownFields('Unsupported parameter(s): `{at}`', [
    'reasoning',
    'thinking',
    'enable_thinking',
    'prompt_cache_key',
  ]),
  copilot: [
    tooManyTools,
    {
      at: '',
      takes: z.union([
        z.unknown().refine((request) => !/"type":"(?:image_url|input_image)"/.test(JSON.stringify(request))),
        having('headers', having('copilot-vision-request', z.literal('true'))),
      ]),
      says: 'missing required Copilot-Vision-Request header for vision requests',
    },
    {
      at: 'messages',
      models: /gpt-5\.[13]-codex|gpt-(?:5\.[4-9]|[6-9])/,
      says: 'model "{model}" is not accessible via the /chat/completions endpoint',
    },
  ],
  voyageai: unknownFields("Argument '{at}' is not supported by our API", ['encoding_format', 'top_n']),
}

/** Where services put their thoughts over chat completions; all others in `reasoning_content`. */
export const THOUGHTS_IN: Partial<Record<string, ThoughtsIn>> = {
  groq: 'reasoning',
  cerebras: 'reasoning',
  together: 'reasoning',
  openrouter: 'reasoning_details',
  mistral: 'parts',
  minimax: 'tags',
  perplexity: 'tags',
}

function alibaba(): Habit[] {
  return [
    {
      at: 'input',
      models: /text-embedding-v/,
      takes: z.union([z.string(), z.array(z.string()).max(10)]),
      says: '<400> InternalError.Algo.InvalidParameter: Value error, batch size is invalid, it should not be larger than 10.: input.contents',
    },
    {
      at: 'enable_thinking',
      models: /thinking|qwq|qvq/i,
      takes: z.literal(true),
      says: 'The value of the enable_thinking parameter is restricted to True.',
    },
    {
      at: '',
      takes: z.union([not(having('enable_thinking', z.literal(true))), having('stream', z.literal(true))]),
      says: 'parameter.enable_thinking must be set to false for non-streaming calls',
    },
    {
      at: '',
      models: /qwq|omni/i,
      takes: having('stream', z.literal(true)),
      says: 'This model only support stream mode, please enable the stream parameter to access the model.',
    },
  ]
}

function minimax(): Habit[] {
  return [
    {
      at: 'thinking.type',
      models: /minimax-m4/i,
      takes: z.literal('adaptive'),
      says: 'invalid params, this model requires adaptive thinking (2013)',
    },
  ]
}

/** Every thought was said after just these instructions, tools and messages. */
function keepsItsThoughts(given: unknown): boolean {
  const request = given as { messages: { content: unknown }[] }
  return request.messages.every(({ content }, index) =>
    [content].flat().every((part) => {
      const { type, signature } = (part ?? {}) as { type?: string; signature?: string }
      return type !== 'thinking' || signature === signatureAt(request, index)
    }),
  )
}

/** Throws the refusal of the first habit that the request offends. */
export function refuseAs(service: string | undefined, { body, headers }: WireRequest, model = ''): void {
  const request = { ...(body as object), headers }
  const of = model || String((body as { model?: unknown }).model)
  for (const { at, takes, models, says, status = 400 } of [
    ...(SERVICES[service ?? ''] ?? [...relay, boundThoughts]),
    ...mistralModels,
  ]) {
    if (models && !models.test(of)) continue
    for (const { place, value } of placesOf(request, at)) {
      if (takes?.safeParse(value).success) continue
      const words: Record<string, string> = {
        at: place.join('.'),
        value: String(value),
        model: of,
        '*': place.find((name) => /^\d+$/.test(name)) ?? '',
      }
      throw new RefusalError({
        status,
        message: says.replace(/\{(at|value|model|\*)\}/g, (_, name: string) => words[name]!),
      })
    }
  }
}

interface Place {
  place: string[]
  value: unknown
}

function placesOf(request: unknown, at: string): Place[] {
  let places: Place[] = [{ place: [], value: request }]
  for (const step of at ? at.split('.') : []) {
    places = places.flatMap((found) => {
      if (step === '**') return belowOf(found)
      return membersOf(found).filter(({ place }) => step === '*' || place.at(-1) === step)
    })
  }
  return places
}

const membersOf = ({ place, value }: Place): Place[] =>
  typeof value === 'object' && value !== null
    ? Object.entries(value).flatMap(([name, member]) =>
        member === undefined ? [] : { place: [...place, name], value: member as unknown },
      )
    : []

/** The place itself, and every object below it. */
function belowOf(found: Place): Place[] {
  const below = membersOf(found).flatMap(belowOf)
  return typeof found.value !== 'object' || Array.isArray(found.value) ? below : [found, ...below]
}
