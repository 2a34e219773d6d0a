import type { ChannelLogEntry } from '@shared/ipc/channels'
import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { cn, CopyButton, Dialog, DialogContent, DialogTitle, Scrollbar } from '@renderer/components/kit'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { formatClock } from '@renderer/i18n/formats'

const MOST_ENTRIES = 200
const NONE: readonly ChannelLogEntry[] = []

const LEVEL_CLASSES: Partial<Record<ChannelLogEntry['level'], string>> = {
  info: 'text-link',
  warn: 'text-warning',
  error: 'text-destructive',
}

interface ChannelLogModalProps {
  open: boolean
  channelId: string
  channelName: string
  onClose: () => void
}

/** What the bot of a channel does, line by line as it happens. */
export function ChannelLogModal({ open, channelName, onClose, channelId }: ChannelLogModalProps) {
  return (
    <Dialog open={open} onOpenChange={(isOpen) => isOpen || onClose()}>
      <DialogContent size="lg" aria-describedby={undefined} className="flex max-h-[calc(100%-2rem)] flex-col">
        <ChannelLog channelId={channelId} channelName={channelName} />
      </DialogContent>
    </Dialog>
  )
}

function ChannelLog({ channelId, channelName }: Pick<ChannelLogModalProps, 'channelId' | 'channelName'>) {
  const { t } = useTranslation()
  const {
    data: entries = NONE,
    error,
    isLoading,
    refetch,
  } = useIpcQuery('channel.get_logs', channelId, {
    follow: 'channel.log',
    take: (known, entry) => (entry.channelId === channelId ? [...known, entry].slice(-MOST_ENTRIES) : known),
  })
  const end = useRef<HTMLLIElement>(null)
  useEffect(() => {
    // Newer browsers answer a promise, which must not become the end of the effect.
    end.current?.scrollIntoView({ behavior: 'smooth', block: 'end' })
  }, [entries])

  const text = entries
    .map(({ timestamp, level, message }) => `${formatClock(timestamp)} [${level.toUpperCase()}] ${message}`)
    .join('\n')
  return (
    <>
      <div className="flex items-center gap-2">
        <DialogTitle>
          {channelName} — {t('agent.channels.logs')}
        </DialogTitle>
        {entries.length > 0 && <CopyButton textToCopy={text} size={14} />}
      </div>
      {error ? (
        <ReadFailure error={error} onRetry={refetch} />
      ) : entries.length === 0 ? (
        !isLoading && (
          <p className="py-8 text-center text-sm text-muted-foreground">{t('agent.channels.noLogs')}</p>
        )
      ) : (
        <Scrollbar className="min-h-0 flex-1">
          <ol className="font-mono text-xs leading-relaxed select-text">
            {entries.map(({ timestamp, level, message }, index) => (
              <li key={index} ref={index === entries.length - 1 ? end : undefined} className="wrap-anywhere">
                <time className="text-muted-foreground">{formatClock(timestamp)}</time>{' '}
                <span className={cn(LEVEL_CLASSES[level] ?? 'text-muted-foreground')}>
                  [{level.toUpperCase()}]
                </span>{' '}
                {message}
              </li>
            ))}
          </ol>
        </Scrollbar>
      )}
    </>
  )
}
