import type { MessagePart } from '@shared/data/message'

import { withoutWordsOfWork } from '@renderer/components/message/layout/projection'

/** What was said in a message, as it is copied and translated. */
export const textOf = (parts: readonly MessagePart[]): string =>
  withoutWordsOfWork(parts)
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join('\n\n')
