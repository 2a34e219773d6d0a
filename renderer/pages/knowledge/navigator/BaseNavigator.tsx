import { FolderPlusIcon, PlusIcon } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, NormalTooltip, PageHeader, Scrollbar, useResizeDrag } from '@renderer/components/kit'

import { useKnowledgePage } from '../useKnowledgePage'
import { BaseRow } from './BaseRow'
import { buildKnowledgeBaseGroupSections } from './baseSections'
import { GroupSection } from './GroupSection'

const NAVIGATOR_DEFAULT_WIDTH = 240
const NAVIGATOR_MIN_WIDTH = 180
const NAVIGATOR_MAX_WIDTH = 420

/** The bases under their groups, in a column whose width the person chooses. */
export function BaseNavigator({ isHidden }: { isHidden: boolean }) {
  const { t } = useTranslation()
  const { bases, groups, isLoading, open } = useKnowledgePage()
  const [collapsed, setCollapsed] = useState<readonly (string | null)[]>([])
  const [width, setWidth] = useState(NAVIGATOR_DEFAULT_WIDTH)
  const column = useRef<HTMLElement>(null)
  const { startResizing } = useResizeDrag({
    onMove: ({ clientX }) => {
      const wished = clientX - (column.current?.getBoundingClientRect().left ?? 0)
      setWidth(Math.min(Math.max(wished, NAVIGATOR_MIN_WIDTH), NAVIGATOR_MAX_WIDTH))
    },
  })
  const sections = buildKnowledgeBaseGroupSections(bases, groups)
  const isFlat = sections.length === 1
  return (
    <nav
      ref={column}
      hidden={isHidden}
      data-ui="knowledge.navigation"
      aria-label={t('knowledge.title')}
      className={cn('relative shrink-0 flex-col', !isHidden && 'flex')}
      style={{ width: `min(${width}px, 32vw)` }}
    >
      <PageHeader
        title={t('knowledge.title')}
        className="h-(--navbar-height) gap-0 pr-2.5 pl-4.5"
        action={
          <>
            <HeaderButton label={t('knowledge.groups.add')} onClick={() => open({ kind: 'createGroup' })}>
              <FolderPlusIcon aria-hidden />
            </HeaderButton>
            <HeaderButton label={t('knowledge.add.title')} onClick={() => open({ kind: 'createBase' })}>
              <PlusIcon aria-hidden />
            </HeaderButton>
          </>
        }
      />
      <Scrollbar className="min-h-0 flex-1 px-2.5 pb-2.5 [scrollbar-gutter:auto]">
        {isLoading ? (
          <p className="py-6 text-center text-sm text-muted-foreground">{t('common.loading')}</p>
        ) : (
          sections.map(({ groupId, items }) => {
            const rows = items.map((base) => <BaseRow key={base.id} base={base} />)
            if (isFlat) return rows
            const isOpen = !collapsed.includes(groupId)
            const toggle = () =>
              setCollapsed(isOpen ? [...collapsed, groupId] : collapsed.filter((id) => id !== groupId))
            return (
              <GroupSection
                key={groupId}
                label={groupId ?? t('knowledge.groups.ungrouped')}
                group={groups.find(({ id }) => id === groupId)}
                isOpen={isOpen}
                onToggle={toggle}
              >
                {rows}
              </GroupSection>
            )
          })
        )}
      </Scrollbar>
      <div
        data-ui="knowledge.base-navigator-resize-handle"
        className="group/handle absolute inset-y-0 -right-1.5 z-10 flex w-3 cursor-col-resize justify-center"
        onMouseDown={startResizing}
      >
        <span className="w-px group-hover/handle:bg-border" />
      </div>
    </nav>
  )
}

interface HeaderButtonProps {
  label: string
  onClick: () => void
  children: React.ReactNode
}

const HeaderButton = ({ label, onClick, children }: HeaderButtonProps) => (
  <NormalTooltip content={label} delayDuration={500}>
    <Button variant="ghost" size="icon-sm" aria-label={label} onClick={onClick}>
      {children}
    </Button>
  </NormalTooltip>
)
