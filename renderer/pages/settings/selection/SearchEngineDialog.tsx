import type { SelectionActionItem } from '@shared/data/preference'
import { SEARCH_ENGINES, searchEngineOf } from '@shared/data/selection/searchEngines'
import { useTranslation } from 'react-i18next'

import { Dialog, DialogContent, DialogTitle, RadioGroup, RadioGroupItem } from '@renderer/components/kit'

import { getSearchEngineInfo } from './searchEngines'

interface SearchEngineDialogProps {
  /** Absent: the dialog is closed. */
  action: SelectionActionItem | undefined
  onOk: (action: SelectionActionItem) => void
  onClose: () => void
}

/** Where the search action looks selected text up. */
export function SearchEngineDialog({ action, onOk, onClose }: SearchEngineDialogProps) {
  const { t } = useTranslation()
  return (
    <Dialog open={action !== undefined} onOpenChange={(isOpen) => isOpen || onClose()}>
      <DialogContent size="sm" aria-describedby={undefined}>
        <DialogTitle>{t('selection.settings.search_engine')}</DialogTitle>
        {action && (
          <RadioGroup
            aria-label={t('selection.settings.search_engine')}
            value={searchEngineOf(action.searchEngine)}
            onValueChange={(searchEngine) => onOk({ ...action, searchEngine })}
          >
            {Object.keys(SEARCH_ENGINES).map((engine) => {
              const { icon, name } = getSearchEngineInfo(engine)
              return (
                <label key={engine} className="flex cursor-pointer items-center gap-2 py-1 text-sm">
                  <RadioGroupItem value={engine} />
                  {icon}
                  {name}
                </label>
              )
            })}
          </RadioGroup>
        )}
      </DialogContent>
    </Dialog>
  )
}
