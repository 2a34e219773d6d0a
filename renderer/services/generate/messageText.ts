import { getTopLevelPartEntries, type MessagePart, readZentriMeta } from '@shared/data/message'

import { formatErrorMessage } from '@renderer/services/errors'
import type { UiMessage } from '@renderer/services/messages/messageListItem'
import { isRecord } from '@shared/utils/isRecord'

/** Messages as text, for exports and for models that look at them from outside. */

/** What a part says; "" when it says nothing in words. */
export function getRenderableTextContent(part: MessagePart): string {
  switch (part.type) {
    case 'text':
      return part.text ?? ''
    case 'data-code': {
      const { content = '', language = '' } = part.data ?? {}
      return content && `\`\`\`${language}\n${content}\n\`\`\``
    }
    case 'data-translation':
      return part.data?.content ?? ''
    case 'data-error':
      return part.data ? formatErrorMessage(part.data) : ''
    default:
      return ''
  }
}

/** All that a message itself says, without its subagents, and with the reason where it failed. */
export const getRenderableText = (parts: readonly MessagePart[] = []): string =>
  getTopLevelPartEntries(parts)
    .map(({ part }) => getRenderableTextContent(part))
    .filter(Boolean)
    .join('\n\n')

/** Addresses and titles go no further than other programs read them. */
const MAX_LENGTH = 1999

/** The sources that a message names, a line for each. */
export function getCitationContent({ parts }: Pick<UiMessage, 'parts'>): string {
  const references = parts
    .flatMap((part) => (part.type === 'text' ? (readZentriMeta(part)?.references ?? []) : []))
    .filter(isRecord)
    .filter(({ category, url }) => category === 'citation' && typeof url === 'string' && url !== '')
  return references
    .map(({ number, title, url }, index) => {
      const address = (url as string).slice(0, MAX_LENGTH)
      const name = typeof title === 'string' && title ? title : address
      return `[${typeof number === 'number' ? number : index + 1}] [${name}](${address})`
    })
    .join('\n\n')
}
