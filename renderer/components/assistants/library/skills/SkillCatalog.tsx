import type { Skill } from '@shared/data/skill'
import {
  ChevronDownIcon,
  FolderSearchIcon,
  GlobeIcon,
  InfoIcon,
  PlusIcon,
  ToolCaseIcon,
  Trash2Icon,
  UploadIcon,
} from 'lucide-react'
import { type DragEvent, lazy, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useSkills } from '@renderer/hooks/skills'
import { ipcApi } from '@renderer/services/ipcApi'

import {
  Button,
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  EmptyState,
  useDrag,
  NoResults,
} from '../../../kit'
import { createAction, normalizeAvailability, type ResolvedAction } from '../../../action-menus'
import { matches } from '../matches'
import { OpenedOnce } from '../OpenedOnce'
import type { ResourceCatalogViewProps } from '../ResourceCatalogView'
import { ResourceCard } from '../ResourceCard'
import { ResourceGrid } from '../ResourceGrid'
import { SkillGlyph } from './SkillGlyph'

const ImportSkillDialog = lazy(async () => ({
  default: (await import('./ImportSkillDialog')).ImportSkillDialog,
}))
const SkillMarketplaceDialog = lazy(async () => ({
  default: (await import('./SkillMarketplaceDialog')).SkillMarketplaceDialog,
}))
const SystemSkillDialog = lazy(async () => ({
  default: (await import('./SystemSkillDialog')).SystemSkillDialog,
}))
const SkillDetailDialog = lazy(async () => ({
  default: (await import('./SkillDetailDialog')).SkillDetailDialog,
}))

export function SkillCatalog(frame: ResourceCatalogViewProps) {
  const { t } = useTranslation()
  const { skills, isLoading, error, refetch } = useSkills()
  const [search, setSearch] = useState('')
  const [dialog, setDialog] = useState<'marketplace' | 'system' | 'import' | 'detail'>()
  const [selected, setSelected] = useState<Skill>()
  const [dropped, setDropped] = useState<readonly File[]>()
  const drag = useDrag((event: DragEvent) => {
    const files = [...event.dataTransfer.files]
    if (!files.length || dialog) return
    setDropped(files)
    setDialog('import')
  })

  const showDetail = (skill: Skill) => {
    setSelected(skill)
    setDialog('detail')
  }
  const dialogProps = (name: typeof dialog) => ({
    open: dialog === name,
    onOpenChange: (isOpen: boolean) => setDialog(isOpen ? name : undefined),
  })
  const importLocal = () => {
    setDropped(undefined)
    setDialog('import')
  }
  const shown = skills.filter(({ name, description }) => matches(search, name, description))
  return (
    <div
      className={cn('h-full rounded-xl', drag.isDragging && 'ring-2 ring-primary/40 ring-inset')}
      onDragEnter={drag.handleDragEnter}
      onDragOver={drag.handleDragOver}
      onDragLeave={drag.handleDragLeave}
      onDrop={drag.handleDrop}
    >
      <ResourceGrid
        {...frame}
        isLoading={isLoading}
        error={skills.length ? undefined : error}
        onRetry={refetch}
        search={search}
        onSearch={setSearch}
        actions={
          <SkillAddActions
            onSearchMarketplace={() => setDialog('marketplace')}
            onSearchSystem={() => setDialog('system')}
            onImportLocal={importLocal}
          />
        }
        empty={
          skills.length ? (
            <EmptyState preset="no-result" title={<NoResults />} />
          ) : (
            <EmptyState
              preset="no-resource"
              title={t('library.config.skills.empty')}
              description={t('library.skill_catalog.empty_help')}
              actionLabel={t('library.skill_add.online_search')}
              onAction={() => setDialog('marketplace')}
              secondaryLabel={t('library.skill_add.system_search')}
              onSecondary={() => setDialog('system')}
            />
          )
        }
      >
        {shown.map((skill) => (
          <ResourceCard
            key={skill.id}
            icon={<SkillGlyph icon={ToolCaseIcon} />}
            name={skill.name}
            description={skill.description}
            footer={t(`library.skill_source.${skill.source}`)}
            onOpen={() => showDetail(skill)}
            getActions={() => getSkillActions(skill, showDetail, t)}
          />
        ))}
      </ResourceGrid>
      <OpenedOnce open={dialog === 'detail'}>
        <SkillDetailDialog {...dialogProps('detail')} skill={selected} />
      </OpenedOnce>
      <OpenedOnce open={dialog === 'import'}>
        <ImportSkillDialog {...dialogProps('import')} dropped={dropped} />
      </OpenedOnce>
      <OpenedOnce open={dialog === 'marketplace'}>
        <SkillMarketplaceDialog {...dialogProps('marketplace')} installed={skills} />
      </OpenedOnce>
      <OpenedOnce open={dialog === 'system'}>
        <SystemSkillDialog {...dialogProps('system')} />
      </OpenedOnce>
    </div>
  )
}

interface SkillAddActionsProps {
  onSearchMarketplace: () => void
  onSearchSystem: () => void
  onImportLocal: () => void
}

function SkillAddActions({ onSearchMarketplace, onSearchSystem, onImportLocal }: SkillAddActionsProps) {
  const { t } = useTranslation()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" size="sm">
          <PlusIcon aria-hidden />
          {t('library.skill_add.add')}
          <ChevronDownIcon aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem onSelect={onSearchMarketplace}>
          <GlobeIcon aria-hidden />
          {t('library.skill_add.online_search')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={onSearchSystem}>
          <FolderSearchIcon aria-hidden />
          {t('library.skill_add.system_search')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={onImportLocal}>
          <UploadIcon aria-hidden />
          {t('library.skill_add.local_import')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

const getSkillActions = (
  skill: Skill,
  onShowDetail: (skill: Skill) => void,
  t: (key: string) => string,
): ResolvedAction[] => [
  createAction({
    id: 'detail',
    label: t('library.skill_detail.title'),
    icon: <InfoIcon aria-hidden />,
    run: () => onShowDetail(skill),
  }),
  createAction({
    id: 'delete',
    // Those of the application come back with its next start.
    availability: normalizeAvailability(skill.source !== 'builtin'),
    label: t('library.action.uninstall'),
    icon: <Trash2Icon aria-hidden />,
    group: 'danger',
    danger: true,
    confirm: {
      title: t('library.delete.skill.title'),
      description: t('library.delete.skill.content'),
      confirmText: t('library.action.uninstall'),
      destructive: true,
    },
    run: () => ipcApi.request('skill.uninstall', { skillId: skill.id }),
  }),
]
