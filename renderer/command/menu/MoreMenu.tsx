import { EllipsisIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'

import { CommandPopupMenu } from './CommandPopupMenu'
import type { CommandMenuExtraItem } from './extraItems'

interface MoreMenuProps extends Omit<ComponentProps<typeof Button>, 'name'> {
  /** Of the thing that the menu is about. */
  name: string
  getItems: () => CommandMenuExtraItem[]
}

/** The button with three dots, behind which stands what can be done with a thing. */
export function MoreMenu({ name, getItems, ...button }: MoreMenuProps) {
  const { t } = useTranslation()
  return (
    <CommandPopupMenu
      location="webcontents.context"
      getExtraItems={getItems}
      deferActionsUntilClosed
      align="end"
    >
      <Button variant="ghost" size="icon-sm" aria-label={labelled(t('common.more'), name)} {...button}>
        <EllipsisIcon aria-hidden />
      </Button>
    </CommandPopupMenu>
  )
}
