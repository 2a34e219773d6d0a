import { LocateIcon, PencilIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button, Tooltip } from '@renderer/components/kit'

interface EditingHeaderProps {
  onLocate?: () => void
  onCancel: () => void
}

/** Says that a sent message is in the composer. */
export function EditingHeader({ onLocate, onCancel }: EditingHeaderProps) {
  const { t } = useTranslation()
  return (
    <div
      data-ui="chat.composer-surface.status"
      role="status"
      aria-live="polite"
      aria-label={t('chat.input.editing_message')}
      className="flex items-center gap-2 border-b py-1 pr-2 pl-4 text-sm text-muted-foreground"
    >
      <PencilIcon aria-hidden size={14} />
      <span className="flex-1">{t('chat.input.editing')}</span>
      {onLocate && (
        <Tooltip content={t('chat.input.locate_editing_message')}>
          <Button
            variant="ghost"
            size="icon"
            className="size-7"
            aria-label={t('chat.input.locate_editing_message')}
            onClick={onLocate}
          >
            <LocateIcon aria-hidden />
          </Button>
        </Tooltip>
      )}
      <Tooltip content={t('chat.input.cancel_editing')}>
        <Button
          variant="ghost"
          size="icon"
          className="size-7"
          aria-label={t('chat.input.cancel_editing')}
          onClick={onCancel}
        >
          <XIcon aria-hidden />
        </Button>
      </Tooltip>
    </div>
  )
}
