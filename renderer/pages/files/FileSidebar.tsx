import {
  FileIcon,
  FileTextIcon,
  FilmIcon,
  FilesIcon,
  ImageIcon,
  type LucideIcon,
  MusicIcon,
  ScrollTextIcon,
  Trash2Icon,
} from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { MenuDivider, MenuItem, MenuList, PageHeader, Scrollbar } from '@renderer/components/kit'

import type { FileCounts, FileFilter } from './useFiles'

type Entry = FileFilter & { icon: LucideIcon; labelKey: string }

const TYPE_ENTRIES: readonly Entry[] = [
  { kind: 'type', value: 'document', icon: FileTextIcon, labelKey: 'files.types.document' },
  { kind: 'type', value: 'image', icon: ImageIcon, labelKey: 'files.types.image' },
  { kind: 'type', value: 'text', icon: ScrollTextIcon, labelKey: 'files.types.text' },
  { kind: 'type', value: 'audio', icon: MusicIcon, labelKey: 'files.types.audio' },
  { kind: 'type', value: 'video', icon: FilmIcon, labelKey: 'files.types.video' },
  { kind: 'type', value: 'other', icon: FileIcon, labelKey: 'files.types.other' },
]
const LIBRARY_ENTRIES: readonly Entry[] = [
  { kind: 'library', value: 'all', icon: FilesIcon, labelKey: 'files.library.all' },
  { kind: 'library', value: 'trash', icon: Trash2Icon, labelKey: 'files.library.trash' },
]

export const labelKeyOf = ({ kind, value }: FileFilter): string =>
  [...TYPE_ENTRIES, ...LIBRARY_ENTRIES].find((entry) => entry.kind === kind && entry.value === value)!
    .labelKey

interface FileSidebarProps {
  filter: FileFilter
  onFilterChange: (filter: FileFilter) => void
  fileCounts: FileCounts
}

export function FileSidebar({ filter, onFilterChange, fileCounts }: FileSidebarProps) {
  const { t } = useTranslation()
  const draw = ({ icon: Glyph, labelKey, ...own }: Entry) => {
    const isActive = own.kind === filter.kind && own.value === filter.value
    return (
      <MenuItem
        key={own.value}
        icon={<Glyph aria-hidden />}
        label={t(labelKey)}
        title={t(labelKey)}
        suffix={fileCounts[own.value] || undefined}
        active={isActive}
        aria-current={isActive ? 'page' : undefined}
        className="hover:bg-sidebar-accent/60 data-[active=true]:bg-sidebar-accent"
        onClick={() => onFilterChange(own)}
      />
    )
  }
  return (
    <nav
      data-ui="files.navigation"
      aria-label={t('files.title')}
      className="flex w-[min(var(--topic-list-width),32vw)] shrink-0 flex-col"
    >
      <PageHeader title={t('files.title')} className="h-(--navbar-height) px-4.5" />
      <Scrollbar className="min-h-0 flex-1 [scrollbar-gutter:auto]">
        <MenuList className="px-2.5 pb-2.5">
          <h3 className="px-2 pb-0.5 text-xs text-foreground-tertiary">{t('files.type')}</h3>
          {TYPE_ENTRIES.map(draw)}
          <MenuDivider className="my-1 h-2 bg-transparent" />
          {LIBRARY_ENTRIES.map(draw)}
        </MenuList>
      </Scrollbar>
    </nav>
  )
}
