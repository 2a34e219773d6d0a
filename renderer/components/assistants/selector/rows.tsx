import { PencilIcon, PinIcon, PinOffIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { tellFailure } from '@renderer/services/tellFailure'

/** The pinned ones in the order of their pins, then the others. */
export function pinnedFirst<Item extends { id: string }>(
  items: readonly Item[],
  pinnedIds: readonly string[],
): Item[] {
  const pinned = pinnedIds.flatMap((id) => items.find((item) => item.id === id) ?? [])
  return [...pinned, ...items.filter((item) => !pinned.includes(item))]
}

interface ResourceRowActionsProps {
  isPinned: boolean
  onTogglePin: () => Promise<unknown>
  onEdit?: () => void
}

/** Shown with the pointer. The keyboard finds the same in the menus of the lists. */
export function ResourceRowActions({ isPinned, onTogglePin, onEdit }: ResourceRowActionsProps) {
  const { t } = useTranslation()
  const Pin = isPinned ? PinOffIcon : PinIcon
  return (
    <>
      {onEdit && (
        <RowButton label={t('common.edit')} onClick={onEdit}>
          <PencilIcon />
        </RowButton>
      )}
      <RowButton
        label={t(isPinned ? 'chat.topics.unpin' : 'chat.topics.pin')}
        onClick={() => onTogglePin().catch(tellFailure)}
      >
        <Pin />
      </RowButton>
    </>
  )
}

interface RowButtonProps {
  label: string
  onClick: () => unknown
  children: ReactNode
}

function RowButton({ label, onClick, children }: RowButtonProps) {
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      tabIndex={-1}
      title={label}
      className="size-6 text-icon opacity-0 group-hover/row:opacity-100 [&_svg]:size-3.5"
      onClick={onClick}
    >
      {children}
    </Button>
  )
}
