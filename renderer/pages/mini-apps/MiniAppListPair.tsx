import type { MiniApp } from '@shared/data/miniApp'
import { ArrowLeftRightIcon, ArrowLeftToLineIcon, ArrowRightToLineIcon, RotateCcwIcon } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  PageSidePanelSection,
  Scrollbar,
  Separator,
  Sortable,
  Tooltip,
} from '@renderer/components/kit'
import { MiniAppLogoAvatar } from '@renderer/components/mini-app'

import { nameOf } from './miniAppName'
import type { useMiniAppVisibility } from './useMiniAppVisibility'

/** The apps that are shown beside those that are hidden; pressed, one goes to the other side. */
export function MiniAppListPair({
  visible,
  hidden,
  hide,
  show,
  reorderVisible,
  reorderHidden,
  swap,
  reset,
}: ReturnType<typeof useMiniAppVisibility>) {
  const { t } = useTranslation()
  const actions = (
    <>
      <Button variant="ghost" size="xs" onClick={swap}>
        <ArrowLeftRightIcon aria-hidden size={14} />
        {t('common.swap')}
      </Button>
      <Button variant="ghost" size="xs" onClick={reset}>
        <RotateCcwIcon aria-hidden size={14} />
        {t('common.reset')}
      </Button>
    </>
  )
  return (
    <PageSidePanelSection title={t('settings.miniApps.group.display')} actions={actions}>
      <div className="flex h-[max(16rem,60vh)] gap-3 pr-3">
        <MiniAppListColumn
          title={t('settings.miniApps.visible')}
          count={visible.length}
          apps={visible}
          onToggle={hide}
          onReorder={reorderVisible}
          toggleAction="hide"
        />
        <Separator orientation="vertical" />
        <MiniAppListColumn
          title={t('settings.miniApps.disabled')}
          count={hidden.length}
          apps={hidden}
          onToggle={show}
          onReorder={reorderHidden}
          emptyText={t('settings.miniApps.empty')}
          toggleAction="show"
        />
      </div>
    </PageSidePanelSection>
  )
}

interface MiniAppListColumnProps {
  title: string
  count: number
  apps: readonly MiniApp[]
  onToggle: (app: MiniApp) => void
  onReorder: (oldIndex: number, newIndex: number) => void
  emptyText?: string
  toggleAction: 'hide' | 'show'
}

function MiniAppListColumn({
  title,
  count,
  apps,
  onToggle,
  onReorder,
  emptyText,
  toggleAction,
}: MiniAppListColumnProps) {
  const { t } = useTranslation()
  const Arrow = toggleAction === 'hide' ? ArrowRightToLineIcon : ArrowLeftToLineIcon
  const draw = (app: MiniApp) => {
    const name = nameOf(app, t)
    const press = (event: KeyboardEvent) => {
      if (event.key !== 'Enter' && event.key !== ' ') return
      event.preventDefault()
      onToggle(app)
    }
    return (
      <Tooltip content={name} placement="left">
        <div
          role="button"
          tabIndex={0}
          data-ui="mini-apps.app-list-column.button"
          aria-label={t(`settings.miniApps.${toggleAction}_app`, { name })}
          className="group flex h-8 min-w-0 cursor-pointer items-center gap-2 rounded-md px-2 text-sm hover:bg-accent"
          onClick={(event) => {
            event.stopPropagation()
            onToggle(app)
          }}
          onKeyDown={press}
        >
          <MiniAppLogoAvatar logo={app.logoSrc ?? app.logo} size={16} />
          <span className="min-w-0 flex-1 truncate">{name}</span>
          <Arrow
            aria-hidden
            size={14}
            className="shrink-0 text-icon opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100"
          />
        </div>
      </Tooltip>
    )
  }
  return (
    <div data-ui="mini-apps.app-list-column" className="flex min-w-0 flex-1 flex-col gap-1">
      <div className="flex items-center gap-1.5 px-2 text-xs text-muted-foreground">
        {title}
        <span>{count}</span>
      </div>
      {apps.length === 0 ? (
        <div className="flex flex-1 items-center justify-center text-center text-xs text-muted-foreground">
          {emptyText}
        </div>
      ) : (
        <Scrollbar className="min-h-0 flex-1">
          <Sortable
            items={apps}
            itemKey="appId"
            gap={2}
            nameOf={(app) => nameOf(app, t)}
            renderItem={draw}
            onSortEnd={({ oldIndex, newIndex }) => onReorder(oldIndex, newIndex)}
          />
        </Scrollbar>
      )}
    </div>
  )
}
