import { EllipsisIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { type CommandMenuExtraItem, CommandPopupMenu } from '@renderer/command'
import { Button } from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'

interface RowActionsMenuProps {
  /** Of what the row shows. */
  name: string
  getItems: () => CommandMenuExtraItem[]
}

/** What can be done with a row; seen while the row, a `group/row`, is hovered or has the focus. */
export function RowActionsMenu({ name, getItems }: RowActionsMenuProps) {
  const { t } = useTranslation()
  return (
    <span className="flex" onClick={(event) => event.stopPropagation()}>
      <CommandPopupMenu
        location="webcontents.context"
        getExtraItems={getItems}
        deferActionsUntilClosed
        align="end"
      >
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={labelled(t('common.more'), name)}
          className="size-6 opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 data-[state=open]:bg-accent data-[state=open]:opacity-100"
        >
          <EllipsisIcon aria-hidden />
        </Button>
      </CommandPopupMenu>
    </span>
  )
}
