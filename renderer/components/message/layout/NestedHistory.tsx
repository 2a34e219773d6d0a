import { isToolUIPart, type PartEntry, type ToolPart } from '@shared/data/message'
import { Fragment } from 'react'

import { getEntryKey, type GroupedEntry, groupPartEntries } from '../parts/entries'
import { MessageContentEntryView } from '../parts/MessageContentEntryView'
import type { PartRenderOptions, ShownMessage } from '../parts/types'
import { ToolBlockGroup } from '../tools/ToolBlockGroup'
import { groupNestedHistoryEntries } from './groupNestedHistoryEntries'

interface NestedHistoryProps {
  entries: readonly PartEntry[]
  message: ShownMessage
  /** The same object from one drawing to the next. */
  options: PartRenderOptions
  /** The latest steps are being taken now. */
  isRunning: boolean
}

/** How an answer came about, from the beginning on. */
export function NestedHistory({ entries, message, options, isRunning }: NestedHistoryProps) {
  const items = groupNestedHistoryEntries(entries)
  const runs = items.filter((item) => item.kind === 'process')
  const block = (entry: GroupedEntry) => (
    <MessageContentEntryView
      key={getEntryKey(entry)}
      entry={entry}
      message={message}
      isStreaming={false}
      renderOptions={options}
    />
  )
  return (
    <div className="flex flex-col gap-2">
      {items.map((item) => {
        if (item.kind === 'content') return block(item.entry)
        const blocks = groupPartEntries(item.entries).map(block)
        const calls = item.entries.filter((entry): entry is PartEntry<ToolPart> => isToolUIPart(entry.part))
        // Whoever opened the only run there is has folded out enough.
        if (runs.length === 1 || calls.length === 0) {
          return <Fragment key={item.key}>{blocks}</Fragment>
        }
        const last = item.entries.at(-1)!.part
        const isLive = isRunning && item === runs.at(-1)
        return (
          <ToolBlockGroup
            key={item.key}
            messageId={message.id}
            calls={calls}
            isOpenAtFirst={item === runs[0]}
            isLiveProgress={isLive}
            isThinking={isLive && last.type === 'reasoning' && last.state === 'streaming'}
            isRunOver={options.settleActiveTools}
          >
            {blocks}
          </ToolBlockGroup>
        )
      })}
    </div>
  )
}
