import { FolderSearchIcon } from 'lucide-react'
import { lazy, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useSkills } from '@renderer/hooks/skills'
import { useLatest } from '@renderer/hooks/useLatest'

import { Button } from '../../../kit'
import { OpenedOnce } from '../../library/OpenedOnce'
import { CatalogToggleList } from './CatalogToggleList'

const SystemSkillDialog = lazy(async () => ({
  default: (await import('../../library/skills/SystemSkillDialog')).SystemSkillDialog,
}))

interface SkillFieldProps {
  value: readonly string[]
  onChange: (ids: string[]) => void
}

/** The skills of the library that an agent has. */
export function SkillField({ value, onChange }: SkillFieldProps) {
  const { t } = useTranslation()
  const { skills, isLoading } = useSkills()
  const [isFinding, setIsFinding] = useState(false)
  // Several may be on their way at once.
  const latest = useLatest({ value, onChange })
  return (
    <div>
      <CatalogToggleList
        label={t('library.config.tabs.skills')}
        items={skills.map(({ id, name, description }) => ({
          id,
          name,
          description: description ?? undefined,
        }))}
        isLoading={isLoading}
        enabledIds={value}
        onChange={onChange}
        emptyLabel={t('library.config.skills.empty')}
      />
      <div className="border-t px-2 py-1.5">
        <Button type="button" variant="ghost" size="sm" onClick={() => setIsFinding(true)}>
          <FolderSearchIcon aria-hidden />
          {t('library.skill_add.system_search')}
        </Button>
      </div>
      <OpenedOnce open={isFinding}>
        <SystemSkillDialog
          open={isFinding}
          onOpenChange={setIsFinding}
          agentSkills={{
            ids: value,
            onEnable: (id) => latest.current.onChange([...latest.current.value, id]),
          }}
        />
      </OpenedOnce>
    </div>
  )
}
