import { useTranslation } from 'react-i18next'

import { useQuery } from '@renderer/hooks/dataApi'

import { CatalogToggleList } from './CatalogToggleList'

interface SkillFieldProps {
  value: readonly string[]
  onChange: (ids: string[]) => void
}

/** The skills of the library that an agent has. */
export function SkillField({ value, onChange }: SkillFieldProps) {
  const { t } = useTranslation()
  const { data: skills = [], isLoading } = useQuery('/skills')
  return (
    <CatalogToggleList
      label={t('library.config.tabs.skills')}
      items={skills.map(({ id, name, description }) => ({ id, name, description: description ?? undefined }))}
      isLoading={isLoading}
      enabledIds={value}
      onChange={onChange}
      emptyLabel={t('library.config.skills.empty')}
    />
  )
}
