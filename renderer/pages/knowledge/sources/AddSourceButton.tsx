import { PlusIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { CommandPopupMenu } from '@renderer/command'
import { Button } from '@renderer/components/kit'

import { ItemIcon } from '../items/ItemIcon'
import { SOURCE_TYPES } from '../items/itemViews'
import type { SourceAdder } from './useAddSources'

export function AddSourceButton({ adder }: { adder: SourceAdder }) {
  const { t } = useTranslation()
  return (
    <CommandPopupMenu
      location="webcontents.context"
      align="end"
      deferActionsUntilClosed
      getExtraItems={() =>
        SOURCE_TYPES.map(({ value, labelKey }) => ({
          type: 'item',
          id: `knowledge.add.${value}`,
          label: t(labelKey),
          icon: <ItemIcon type={value} />,
          onSelect: () => adder.start(value),
        }))
      }
    >
      <Button variant="outline" size="sm" className="ml-1" loading={adder.isSubmitting}>
        <PlusIcon aria-hidden size={14} />
        {t('common.add')}
      </Button>
    </CommandPopupMenu>
  )
}
