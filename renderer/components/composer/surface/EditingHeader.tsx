import { LocateIcon, PencilIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { StatusButton, StatusHeader } from './StatusHeader'

interface EditingHeaderProps {
  onLocate?: () => void
  onCancel: () => void
}

/** Says that a sent message is in the composer. */
export function EditingHeader({ onLocate, onCancel }: EditingHeaderProps) {
  const { t } = useTranslation()
  return (
    <StatusHeader icon={PencilIcon} label={t('chat.input.editing_message')} text={t('chat.input.editing')}>
      {onLocate && (
        <StatusButton icon={LocateIcon} label={t('chat.input.locate_editing_message')} onClick={onLocate} />
      )}
      <StatusButton icon={XIcon} label={t('chat.input.cancel_editing')} onClick={onCancel} />
    </StatusHeader>
  )
}
