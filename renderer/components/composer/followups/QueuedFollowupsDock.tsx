import {
  CornerDownRightIcon,
  PauseIcon,
  PencilIcon,
  PlayIcon,
  SendHorizontalIcon,
  Trash2Icon,
} from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, ReorderableList, Tooltip } from '@renderer/components/kit'

import { type ComposerDraft, excludeComposerDraftTokens } from '../document/draft'
import { isComposerInputTokenKind } from '../tokenPolicy'
import { ComposerTokenView } from '../tokens/ComposerTokenView'
import type { Followup } from './FollowupQueue'

interface QueuedFollowupsDockProps {
  items: readonly Followup[]
  isPaused: boolean
  onTogglePause: () => void
  /** Sends it without waiting for the answer. */
  onSteer: (id: string) => void
  onEdit: (id: string) => void
  onRemove: (id: string) => void
  onReorder: (items: readonly Followup[]) => void
}

/** The messages that wait for their turn, above the composer. */
export function QueuedFollowupsDock(props: QueuedFollowupsDockProps) {
  const { items, isPaused, onTogglePause, onSteer, onEdit, onRemove, onReorder } = props
  const { t } = useTranslation()
  if (items.length === 0) return null
  return (
    <section
      data-ui="chat.queued-followups-dock"
      aria-label={t('chat.input.followup_queue.title', { count: items.length })}
      className="mx-3 -mb-3 rounded-t-2xl border border-b-0 bg-muted/60 px-2 pt-1.5 pb-4 text-sm"
    >
      <div className="flex items-center pl-2 text-xs text-muted-foreground">
        <span role="status" className="flex-1">
          {t('chat.input.followup_queue.title', { count: items.length })}
        </span>
        <DockButton
          label={isPaused ? t('chat.input.followup_queue.resume') : t('chat.input.followup_queue.pause')}
          icon={isPaused ? <PlayIcon aria-hidden /> : <PauseIcon aria-hidden />}
          onClick={onTogglePause}
        />
      </div>
      <div className="max-h-40 overflow-y-auto">
        <ReorderableList
          items={[...items]}
          getId={({ id }) => id}
          nameOf={({ draft }) => draft.text}
          gap={4}
          onReorder={onReorder}
          renderItem={({ id, draft }) => (
            <div className="group flex items-center gap-1.5 rounded-lg px-2 hover:bg-accent">
              <CornerDownRightIcon aria-hidden size={14} className="shrink-0 text-icon" />
              <FollowupText draft={draft} />
              <DockButton
                label={t('chat.input.followup_queue.send_now')}
                icon={<SendHorizontalIcon aria-hidden />}
                onClick={() => onSteer(id)}
              />
              <DockButton
                label={t('common.edit')}
                icon={<PencilIcon aria-hidden />}
                onClick={() => onEdit(id)}
              />
              <DockButton
                label={t('common.delete')}
                icon={<Trash2Icon aria-hidden />}
                onClick={() => onRemove(id)}
              />
            </div>
          )}
        />
      </div>
    </section>
  )
}

function DockButton({ label, icon, onClick }: { label: string; icon: ReactNode; onClick: () => void }) {
  return (
    <Tooltip content={label}>
      <Button
        variant="ghost"
        size="icon"
        className="size-7 [&_svg]:size-3.5"
        aria-label={label}
        onClick={onClick}
      >
        {icon}
      </Button>
    </Tooltip>
  )
}

function FollowupText({ draft }: { draft: ComposerDraft }) {
  // What fills a blank is a word of the text.
  const text = excludeComposerDraftTokens(draft, ({ kind }) => kind !== 'promptVariable').text.trim()
  return (
    <div className="min-w-0 flex-1 py-1">
      {text && (
        <p dir="auto" className="truncate">
          {text}
        </p>
      )}
      <DraftTokenChips draft={draft} hasText={text !== ''} />
    </div>
  )
}

function DraftTokenChips({ draft, hasText }: { draft: ComposerDraft; hasText: boolean }) {
  const tokens = draft.tokens.filter(({ kind }) => isComposerInputTokenKind(kind))
  if (tokens.length === 0) return null
  return (
    <div
      data-ui="chat.draft-token-chips"
      className={hasText ? 'mt-1 flex flex-wrap gap-1.5' : 'flex flex-wrap gap-1.5'}
    >
      {tokens.map((token) => (
        <ComposerTokenView key={`${token.id}:${token.index}`} token={token} readOnly />
      ))}
    </div>
  )
}
