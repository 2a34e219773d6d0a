import { type FilePart, isImageFilePart, isToolUIPart, type PartEntry } from '@shared/data/message'
import { memo } from 'react'

import { cn } from '@renderer/components/kit'
import { shallowEqual } from '@renderer/hooks/useCache'

import { AnimatedBlockWrapper } from './AnimatedBlockWrapper'
import { areEntriesEqual, entriesOf, getPartId, type GroupedEntry } from './entries'
import { getShownImageUrl, ImageBlock, useFilesShownAsTokens } from './files'
import { isReasoningMessage } from './kinds'
import { PartView } from './partViews'
import type { PartRenderOptions, ShownMessage } from './types'

interface EntryViewProps {
  entry: GroupedEntry
  message: ShownMessage
  /** Its text is still growing. */
  isStreaming: boolean
  /** The same object from one drawing to the next. */
  renderOptions: PartRenderOptions
}

/** One block of a message: a part, or neighbours that belong together. */
export const MessageContentEntryView = memo(function MessageContentEntryView({
  entry,
  message,
  isStreaming,
  renderOptions: options,
}: EntryViewProps) {
  const entries = entriesOf(entry)
  const first = entries[0]!
  const isText = first.part.type === 'text'
  const isTool = isToolUIPart(first.part)
  const view = ({ part, index }: PartEntry) => (
    <PartView
      key={index}
      part={part}
      partId={getPartId(message.id, index)}
      {...{ message, isStreaming, options }}
    />
  )
  return (
    <AnimatedBlockWrapper
      entries={entries}
      enableAnimation={options.enableAnimation ?? isStreaming}
      animation={isTool ? 'fade' : 'slide'}
      messagePartId={isText ? getPartId(message.id, first.index) : undefined}
      className={cn(
        isText && 'text-foreground',
        isReasoningMessage(first.part) && 'message-thought-wrapper',
        'flex flex-col gap-1.5 empty:hidden',
      )}
    >
      {isImageFilePart(first.part) && <Images entries={entries as PartEntry<FilePart>[]} message={message} />}
      {/* One player for all places of a film. */}
      {(first.part.type === 'data-video' ? [first] : entries.filter(isShownByItself)).map(view)}
    </AnimatedBlockWrapper>
  )
}, isSameBlock)

function isSameBlock(
  { entry: previous, ...before }: EntryViewProps,
  { entry: next, ...now }: EntryViewProps,
): boolean {
  return areEntriesEqual(entriesOf(previous), entriesOf(next)) && shallowEqual(before, now)
}

const isShownByItself = ({ part }: PartEntry) => !isImageFilePart(part) || !getShownImageUrl(part)

interface ImagesProps {
  entries: readonly PartEntry<FilePart>[]
  message: ShownMessage
}

function Images({ entries, message }: ImagesProps) {
  const shownInText = useFilesShownAsTokens(message)
  const shown = entries
    .map(({ part }) => part)
    .filter((part) => !shownInText.has(part) && getShownImageUrl(part))
  return (
    <ImageBlock
      images={shown.map((part) => getShownImageUrl(part)!)}
      names={shown.map(({ filename }) => filename)}
      isSingle={shown.length === 1}
    />
  )
}
