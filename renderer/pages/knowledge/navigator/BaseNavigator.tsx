import { FolderPlusIcon, PlusIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { IconButton, Scrollbar } from '@renderer/components/kit'
import { PageList } from '@renderer/shell/page/PageList'

import { useKnowledgePage } from '../useKnowledgePage'
import { BaseRow } from './BaseRow'
import { buildKnowledgeBaseGroupSections } from './baseSections'
import { GroupSection } from './GroupSection'

/** The bases under their groups, in a column whose width the person chooses. */
export function BaseNavigator({ isHidden }: { isHidden: boolean }) {
  const { t } = useTranslation()
  const { bases, groups, isLoading, open } = useKnowledgePage()
  const [collapsed, setCollapsed] = useState<readonly (string | null)[]>([])
  const sections = buildKnowledgeBaseGroupSections(bases, groups)
  const isFlat = sections.length === 1
  return (
    <PageList
      title={t('knowledge.title')}
      hidden={isHidden}
      data-ui="knowledge.navigation"
      actions={
        <>
          <IconButton label={t('knowledge.groups.add')} onClick={() => open({ kind: 'createGroup' })}>
            <FolderPlusIcon aria-hidden />
          </IconButton>
          <IconButton label={t('knowledge.add.title')} onClick={() => open({ kind: 'createBase' })}>
            <PlusIcon aria-hidden />
          </IconButton>
        </>
      }
    >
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
    </PageList>
  )
}
