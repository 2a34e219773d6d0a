import type { SystemSkill } from '@shared/ipc/skills'
import { CheckIcon, DownloadIcon, FolderSearchIcon, TriangleAlertIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { useSystemSkills } from '@renderer/hooks/skills'
import { formatList, labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { ReadFailure } from '../../../error/ReadFailure'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
  EmptyState,
  LoadingIcon,
  Scrollbar,
} from '../../../kit'
import { SkillGlyph } from './SkillGlyph'

interface SystemSkillDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  /** Skills are chosen for an agent here; those that it has, and one more. */
  agentSkills?: { ids: readonly string[]; onEnable: (skillId: string) => void }
}

/** Takes over skills that other programs of this computer have. */
export function SystemSkillDialog({ open, onOpenChange, agentSkills }: SystemSkillDialogProps) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        size="lg"
        data-ui="resource-catalog.system-skill-dialog"
        className="flex max-h-[min(34rem,calc(100%-2rem))] min-h-72 flex-col gap-4 overflow-hidden px-0 pb-0"
      >
        <div className="flex flex-col gap-1.5 px-6">
          <DialogTitle>{t('library.skill_add.system_search')}</DialogTitle>
          <DialogDescription>{t('library.system_skill.help')}</DialogDescription>
        </div>
        <SystemSkills agentSkills={agentSkills} />
      </DialogContent>
    </Dialog>
  )
}

function SystemSkills({ agentSkills }: Pick<SystemSkillDialogProps, 'agentSkills'>) {
  const { t } = useTranslation()
  const { skills, isLoading, error, discover, importSkill, importing } = useSystemSkills()
  const start = async (skill: SystemSkill) => {
    try {
      const imported = await importSkill(skill)
      if (imported) agentSkills?.onEnable(imported.id)
    } catch (failure) {
      tellFailure(failure)
    }
  }
  if (isLoading) {
    return (
      <div className="flex flex-1 items-center justify-center">
        <LoadingIcon aria-hidden size={16} className="text-icon" />
      </div>
    )
  }
  if (error) return <ReadFailure error={error} onRetry={discover} className="px-6" />
  if (!skills.length) {
    return <EmptyState preset="no-resource" title={t('library.system_skill.empty')} />
  }
  return (
    <Scrollbar className="min-h-0 flex-1 px-4 pb-4">
      <div role="list">
        {skills.map((skill) => (
          <SystemSkillRow
            key={skill.id}
            skill={skill}
            isImporting={importing.has(skill.id)}
            agentSkills={agentSkills}
            onImport={() => void start(skill)}
          />
        ))}
      </div>
    </Scrollbar>
  )
}

interface SystemSkillRowProps extends Pick<SystemSkillDialogProps, 'agentSkills'> {
  skill: SystemSkill
  isImporting: boolean
  onImport: () => void
}

function SystemSkillRow({ skill, isImporting, agentSkills, onImport }: SystemSkillRowProps) {
  const { t } = useTranslation()
  const { name, description, directoryPath, status, placements, registeredSkillId } = skill
  const programs = formatList(new Set(placements.map(({ sourceName }) => sourceName)))
  const enable =
    agentSkills && registeredSkillId && !agentSkills.ids.includes(registeredSkillId)
      ? () => agentSkills.onEnable(registeredSkillId)
      : undefined
  const { label, action } = {
    available: { label: t('library.system_skill.import'), action: onImport },
    conflict: { label: t('library.system_skill.conflict'), action: undefined },
    registered: {
      label: enable
        ? t('library.action.enable')
        : t(agentSkills ? 'library.system_skill.enabled' : 'library.system_skill.imported'),
      action: enable,
    },
  }[status]
  const Icon = status === 'registered' ? CheckIcon : DownloadIcon
  return (
    <div
      role="listitem"
      data-ui="resource-catalog.system-skill-row.listitem"
      className="flex items-center gap-3 rounded-lg px-2 py-2.5"
    >
      <SkillGlyph icon={status === 'conflict' ? TriangleAlertIcon : FolderSearchIcon} />
      <div className="min-w-0 flex-1">
        <p className="flex items-baseline gap-2">
          <span className="truncate text-sm">{name}</span>
          <span className="shrink-0 text-xs text-foreground-tertiary">{programs}</span>
        </p>
        {description && (
          <p className="truncate text-xs text-muted-foreground" title={description}>
            {description}
          </p>
        )}
        <p className="truncate text-xs text-foreground-tertiary" title={directoryPath}>
          {directoryPath}
        </p>
      </div>
      <Button
        variant={action ? 'outline' : 'ghost'}
        size="sm"
        disabled={!action}
        loading={isImporting}
        aria-label={labelled(label, name)}
        onClick={action}
      >
        {!isImporting && <Icon aria-hidden />}
        {label}
      </Button>
    </div>
  )
}
