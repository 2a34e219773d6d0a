import type { KnowledgeItemType } from '@shared/data/knowledge'
import { useTranslation } from 'react-i18next'

import { Button, EmptyState } from '@renderer/components/kit'

import { ItemIcon } from './ItemIcon'
import { SOURCE_TYPES } from './itemViews'

/** A base without anything in it asks for the first source. */
export function DataSourceEmptyState({ onAddSource }: { onAddSource: (type: KnowledgeItemType) => void }) {
  const { t } = useTranslation()
  return (
    <EmptyState
      illustration="book"
      title={t('knowledge.data_source.empty_description')}
      description={t('knowledge.data_source.empty.title')}
    >
      {SOURCE_TYPES.map(({ value, labelKey }) => (
        <Button key={value} variant="outline" onClick={() => onAddSource(value)}>
          <ItemIcon type={value} />
          {t(labelKey)}
        </Button>
      ))}
    </EmptyState>
  )
}
