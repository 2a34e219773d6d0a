import { DatabaseIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { useQuery } from '@renderer/hooks/dataApi'

import { CatalogToggleList } from './CatalogToggleList'

interface KnowledgeBaseFieldProps {
  value: readonly string[]
  onChange: (ids: string[]) => void
}

/** The knowledge bases that an assistant or agent searches. */
export function KnowledgeBaseField({ value, onChange }: KnowledgeBaseFieldProps) {
  const { t } = useTranslation()
  const { data, isLoading } = useQuery('/knowledge-bases')
  const bases = data?.items ?? []
  return (
    <CatalogToggleList
      label={t('library.config.tabs.knowledge')}
      items={bases.map(({ id, name }) => ({
        id,
        name,
        icon: <DatabaseIcon aria-hidden size={16} className="text-icon" />,
      }))}
      isLoading={isLoading}
      enabledIds={value}
      onChange={onChange}
      emptyLabel={t('library.config.knowledge.empty')}
    />
  )
}
