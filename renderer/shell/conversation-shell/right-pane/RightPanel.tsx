import { MaximizeIcon, MinimizeIcon, XIcon } from 'lucide-react'
import { Activity, type ReactNode, use } from 'react'
import { useTranslation } from 'react-i18next'

import { ErrorBoundaryCustomized, ErrorNotice } from '@renderer/components/error'
import { cn, NavbarIcon, Tooltip } from '@renderer/components/kit'

import { isReady, type RightPanelEntry as Entry } from './panels'
import { need, RenderContext, useRightPanelActions, useRightPanelState } from './RightPanelProvider'

/** The panel in view, and unseen those that were: they keep their place. */
export function RightPanel() {
  const { entries, mounted, scope } = need(use(RenderContext))
  const { activePanelId } = useRightPanelState()
  const active = entries.find(({ id }) => id === activePanelId)
  const shown = entries.filter((entry) => isReady(entry) && mounted.get(entry.id) === entry.instanceKey)
  return (
    <div data-ui="chat.right-panel" className="flex h-full flex-col">
      {active && active.headerMode !== 'content' && (
        <RightPanelHeader title={active.title} canMaximize={active.canMaximize} />
      )}
      <div className="min-h-0 flex-1">
        {shown.map((entry) => (
          <Activity
            key={`${entry.id}:${entry.instanceKey}`}
            mode={entry.id === activePanelId ? 'visible' : 'hidden'}
          >
            <RightPanelEntry entry={entry} active={entry.id === activePanelId} scope={scope as never} />
          </Activity>
        ))}
      </div>
    </div>
  )
}

function RightPanelEntry({ entry, active, scope }: { entry: Entry<never>; active: boolean; scope: never }) {
  const { component: Panel, id, title, canMaximize, headerMode } = entry
  // A panel that draws its own header has lost it.
  const Failure = ({ error }: { error: Error }) => (
    <>
      {headerMode === 'content' && <RightPanelHeader title={title} canMaximize={canMaximize} />}
      <ErrorNotice error={error} />
    </>
  )
  return (
    <div data-ui="chat.right-panel-entry" className="h-full">
      <ErrorBoundaryCustomized fallbackComponent={Failure}>
        <Panel active={active} panelId={id} scope={scope} />
      </ErrorBoundaryCustomized>
    </div>
  )
}

function RightPanelHeader({ title, canMaximize }: { title: ReactNode; canMaximize?: boolean }) {
  const { presentationMaximized } = useRightPanelState()
  return (
    <div
      data-ui="chat.right-panel-header.shell-tab-list"
      className={cn(
        'flex h-(--navbar-height) shrink-0 items-center gap-2 pr-2 pl-4',
        presentationMaximized && 'bg-card',
      )}
    >
      <h2
        data-ui="chat.right-panel-header.shell-tab-title"
        className="min-w-0 flex-1 truncate text-sm font-semibold"
      >
        {title}
      </h2>
      <RightPanelHeaderControls canMaximize={canMaximize} />
    </div>
  )
}

function RightPanelHeaderControls({ canMaximize = false }: { canMaximize?: boolean }) {
  const { t } = useTranslation()
  const { presentationMaximized: isMaximized } = useRightPanelState()
  const { toggleMaximized, close } = useRightPanelActions()
  const Size = isMaximized ? MinimizeIcon : MaximizeIcon
  const sizeLabel = isMaximized ? t('common.minimize') : t('common.maximize')
  return (
    <div data-ui="chat.right-panel-header-controls" className="flex shrink-0 items-center">
      {(canMaximize || isMaximized) && (
        <Tooltip content={sizeLabel} delay={800}>
          <NavbarIcon
            tone="conversation"
            aria-label={sizeLabel}
            aria-pressed={isMaximized}
            onClick={toggleMaximized}
          >
            <Size size={16} />
          </NavbarIcon>
        </Tooltip>
      )}
      <Tooltip content={t('common.close_sidebar')} delay={800}>
        <NavbarIcon tone="conversation" aria-label={t('common.close_sidebar')} onClick={close}>
          <XIcon size={16} />
        </NavbarIcon>
      </Tooltip>
    </div>
  )
}
