import { useTranslation } from 'react-i18next'

import { ResourceCatalogView } from '@renderer/components/assistants/library'

/** The skills that agents share. */
export function SkillsSettings() {
  const { t } = useTranslation()
  return <ResourceCatalogView resourceType="skill" title={t('settings.skills.title')} />
}
