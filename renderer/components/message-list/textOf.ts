import { getTopLevelPartEntries, type MessagePart } from '@shared/data/message'

/** What was said in a message, as it is copied and translated. */
export const textOf = (parts: readonly MessagePart[]): string =>
  getTopLevelPartEntries(parts)
    .flatMap(({ part }) => (part.type === 'text' ? part.text : []))
    .join('\n\n')
