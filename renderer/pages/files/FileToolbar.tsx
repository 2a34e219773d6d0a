import { ChevronDownIcon, RotateCcwIcon, Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { CommandPopupMenu } from '@renderer/command'
import { Button } from '@renderer/components/kit'

interface FileToolbarProps {
  isTrash: boolean
  selectedCount: number
  batchDeleteLabel: string
  onBatchDelete: () => void
  onBatchRestore: () => void
}

/** What can be done with all chosen files at once. */
export function FileToolbar({
  isTrash,
  selectedCount,
  batchDeleteLabel,
  onBatchDelete,
  onBatchRestore,
}: FileToolbarProps) {
  const { t } = useTranslation()
  const restore = {
    type: 'item',
    id: 'files.restore',
    label: `${t('files.restore')} (${selectedCount})`,
    icon: <RotateCcwIcon aria-hidden />,
    onSelect: onBatchRestore,
  } as const
  const remove = {
    type: 'item',
    id: 'files.delete',
    label: `${batchDeleteLabel} (${selectedCount})`,
    icon: <Trash2Icon aria-hidden />,
    destructive: true,
    onSelect: onBatchDelete,
  } as const
  return (
    <div data-ui="files.page" className="flex items-center gap-2 text-sm">
      <span className="text-muted-foreground" aria-live="polite">
        {t('files.footer_selected_count', { count: selectedCount })}
      </span>
      <CommandPopupMenu
        location="webcontents.context"
        extraItems={isTrash ? [restore, remove] : [remove]}
        deferActionsUntilClosed
        align="end"
      >
        <Button variant="outline" size="sm">
          {t('common.actions')}
          <ChevronDownIcon aria-hidden size={14} />
        </Button>
      </CommandPopupMenu>
    </div>
  )
}
