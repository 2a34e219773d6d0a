import type { KnowledgeItemType } from '@shared/data/knowledge'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'

import { ItemIcon } from './ItemIcon'
import { SOURCE_TYPES } from './itemViews'

/** A base without anything in it asks for the first source. */
export function DataSourceEmptyState({ onAddSource }: { onAddSource: (type: KnowledgeItemType) => void }) {
  const { t } = useTranslation()
  return (
    <div
      data-ui="knowledge.data-source-empty-state"
      className="flex flex-1 flex-col items-center justify-center gap-1 px-6 pb-16 text-center"
    >
      <h3 className="font-semibold">{t('knowledge.data_source.empty_description')}</h3>
      <p className="text-sm text-muted-foreground">{t('knowledge.data_source.empty.title')}</p>
      <div className="mt-4 flex flex-wrap justify-center gap-2">
        {SOURCE_TYPES.map(({ value, labelKey }) => (
          <Button key={value} variant="outline" onClick={() => onAddSource(value)}>
            <ItemIcon type={value} />
            {t(labelKey)}
          </Button>
        ))}
      </div>
    </div>
  )
}
