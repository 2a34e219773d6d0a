import type { DataPart, MessagePart } from '@shared/data/message'

import { Message, text } from '../sampleMessages'
import { Example, type GallerySection } from '../section'

const error = (message: string, more: object = {}): MessagePart => ({
  type: 'data-error',
  data: { name: 'AI_APICallError', message, stack: null, ...more },
})

const failures: [title: string, parts: MessagePart[]][] = [
  ['An answer that broke off', [text('Take the train to Cascais and'), error('fetch failed')]],
  ['A refused key', [error('Incorrect API key provided: sk-****3f2a', { statusCode: 401 })]],
  ['Too many requests', [error('Rate limit reached for requests', { statusCode: 429 })]],
  ['No credit', [error('You exceeded your current quota, please check your plan and billing details.')]],
  ['An unknown model', [error('The model `gpt-9` does not exist', { statusCode: 404 })]],
  ['Too long a conversation', [error('This model has a maximum context length of 8192 tokens.')]],
  ['A text of its own', [error('', { i18nKey: 'web_search_api_key_missing' })]],
  ['Something else', [error('Unexpected end of the answer')]],
]

const cut = (reason: DataPart<'cut'>['data']['reason']): MessagePart => ({
  type: 'data-cut',
  data: { reason },
})

const cuts: typeof failures = [
  ['An answer that got too long', [text('Take the train to Cascais and'), cut('length')]],
  ['One that the service withheld', [text('Take the train to'), cut('content-filter')]],
  ['An agent at its limit', [text('The first ten files are renamed.'), cut('steps')]],
]

const Examples = () =>
  [...failures, ...cuts].map(([title, parts]) => (
    <Example key={title} title={title}>
      <Message status={parts.some(({ type }) => type === 'data-cut') ? 'success' : 'error'} parts={parts} />
    </Example>
  ))

export default { title: 'Message errors', group: 'Content', Examples } satisfies GallerySection
