import type { PartEntry } from '@shared/data/message'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ErrorBoundaryCustomized } from '@renderer/components/error'
import { cn } from '@renderer/components/kit'
import { IS_DEV } from '@renderer/services/LoggerService'

import { areEntriesEqual } from './entries'

interface AnimatedBlockWrapperProps {
  className?: string
  children: ReactNode
  enableAnimation: boolean
  /** "fade" for blocks that take the place of others. */
  animation: 'slide' | 'fade'
  messagePartId?: string
  /** What the block is drawn from. When drawing fails, it is tried again as soon as one of them is complete. */
  entries: readonly PartEntry[]
}

/** The place of one block in a message. Its container stays the same one from the first letter on. */
export function AnimatedBlockWrapper({
  className,
  children,
  enableAnimation,
  animation,
  messagePartId,
  entries,
}: AnimatedBlockWrapperProps) {
  // Only what comes in is animated; what stands there already would flicker.
  const [comesIn] = useState(enableAnimation)
  return (
    <div
      data-ui="chat.animated-block"
      data-message-part-id={messagePartId}
      className={cn(
        'block-wrapper min-w-0',
        comesIn && 'transition-[opacity,translate] duration-200 starting:opacity-0',
        comesIn && animation === 'slide' && 'starting:translate-y-1',
        className,
      )}
    >
      <BlockBoundary entries={entries}>{children}</BlockBoundary>
    </div>
  )
}

function BlockBoundary({ entries, children }: { entries: readonly PartEntry[]; children: ReactNode }) {
  const complete = entries.filter(({ part }) => !isArriving(part))
  const [failed, setFailed] = useState<{ with: readonly PartEntry[] }>()
  const [attempt, setAttempt] = useState(0)
  if (failed && !areEntriesEqual(failed.with, complete)) {
    setFailed(undefined)
    setAttempt(attempt + 1)
  }
  return (
    <ErrorBoundaryCustomized
      key={attempt}
      fallbackComponent={BlockErrorFallback}
      onError={() => setFailed({ with: complete })}
    >
      {children}
    </ErrorBoundaryCustomized>
  )
}

const isArriving = (part: PartEntry['part']): boolean =>
  'state' in part && (part.state === 'streaming' || part.state === 'input-streaming')

function BlockErrorFallback({ error }: { error?: Error }) {
  const { t } = useTranslation()
  return (
    <div
      data-ui="chat.block-error-fallback"
      className="rounded-lg border border-dashed border-destructive/50 px-3 py-2 text-xs text-destructive"
    >
      {t('error.render.block')}
      {IS_DEV && error && <p className="font-mono break-all">{error.message}</p>}
    </div>
  )
}
