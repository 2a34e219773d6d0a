import { isRecord } from '@shared/utils/isRecord'

import type { ProviderSettings } from '../providerSettings'

type Body = Record<string, unknown>

/** Writes the messages of a chat in the form that the service understands. */
export function fitMessages(
  body: Body,
  { developerRole = false, arrayContent = true }: Pick<ProviderSettings, 'developerRole' | 'arrayContent'>,
): Body {
  const { messages } = body
  if ((!developerRole && arrayContent) || !Array.isArray(messages)) return body
  const fit = ({ role, content, ...message }: Body) => ({
    role: developerRole && role === 'system' ? 'developer' : role,
    content: arrayContent ? content : joinTexts(content),
    ...message,
  })
  return { ...body, messages: messages.map(fit) }
}

/** A picture can't be said in words: a message with one stays as it is. */
function joinTexts(content: unknown): unknown {
  const isText = (part: unknown): part is { text: string } => isRecord(part) && part['type'] === 'text'
  return Array.isArray(content) && content.every(isText)
    ? content.map(({ text }) => text).join('\n\n')
    : content
}
