import type { MiniApp } from '@shared/data/miniApp'
import { isDataApiError, toDataApiError } from '@shared/data/api/errors'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { cn, IndicatorLight, MarqueeText, popup, toast } from '@renderer/components/kit'
import { MiniAppIcon } from '@renderer/components/mini-app'
import { useMiniApps } from '@renderer/hooks/miniApps'
import { tellFailure } from '@renderer/services/tellFailure'
import { useMiniAppPopup } from '@renderer/shell/miniApps/useMiniAppPopup'
import { useSidebarFavorites } from '@renderer/shell/sidebar/useSidebarFavorites'
import { useTabs } from '@renderer/shell/tabs/TabsProvider'

import { nameOf } from './miniAppName'

/** Stands for a mini app; a green light shows that it is at work. */
export function MiniAppTile({ app, onEdit }: { app: MiniApp; onEdit: () => void }) {
  const { t } = useTranslation()
  const { appId, status } = app
  const name = nameOf(app, t)
  const { openMiniApp } = useMiniAppPopup()
  const { closeTab } = useTabs()
  const { miniAppFavoriteIds, toggleMiniApp, removeMiniApp } = useSidebarFavorites()
  const { openedKeepAliveMiniApps, updateAppStatus, removeCustomMiniApp } = useMiniApps()
  const [isRemoving, setIsRemoving] = useState(false)
  const isAtWork = openedKeepAliveMiniApps.some((opened) => opened.appId === appId)
  const isPinned = status === 'pinned'
  const isInSidebar = miniAppFavoriteIds.includes(appId)

  const remove = async () => {
    const isSure = await popup.confirmDeletion({
      title: t('miniApp.remove.title', { name }),
      content: t('miniApp.remove.description'),
    })
    if (!isSure) return
    setIsRemoving(true)
    try {
      await removeCustomMiniApp(appId)
      removeMiniApp(appId)
      closeTab(appId)
      toast.success(t('settings.miniApps.custom.remove_success'))
    } catch (error) {
      const isGone = isDataApiError(error) && toDataApiError(error).code === 'NOT_FOUND'
      if (isGone) toast.warning(t('miniApp.error.not_found'))
      else tellFailure(error, 'settings.miniApps.custom.remove_error', 'Failed to remove custom mini app:')
    } finally {
      setIsRemoving(false)
    }
  }
  const change = (next: MiniApp['status'], failureKey: string) =>
    void updateAppStatus(appId, next).catch((error: unknown) => tellFailure(error, failureKey))

  const item = (id: string, label: string, onSelect: () => void) =>
    ({ type: 'item', id: `mini-app.${id}`, label, onSelect }) as const
  const items: CommandMenuExtraItem[] = [
    item('open', t('common.open_in_new_tab'), () => openMiniApp(appId)),
    item('sidebar', t(isInSidebar ? 'launchpad.unpin_from_sidebar' : 'launchpad.pin_to_sidebar'), () =>
      toggleMiniApp(appId),
    ),
    item('pin', t(isPinned ? 'miniApp.unpin' : 'miniApp.pin'), () =>
      change(isPinned ? 'enabled' : 'pinned', 'miniApp.reorder_failed'),
    ),
    item('hide', t('miniApp.hide'), () => change('disabled', 'miniApp.hide_failed')),
  ]
  if (app.presetMiniAppId === null) {
    items.push({ type: 'separator' }, item('edit', t('common.edit'), onEdit), {
      ...item('remove', t('common.delete'), () => void remove()),
      destructive: true,
    })
  }

  return (
    <CommandContextMenu location="webcontents.context" extraItems={items}>
      <button
        type="button"
        data-ui="mini-apps.tile"
        aria-busy={isRemoving}
        className={cn(
          'group flex min-w-0 flex-col items-center gap-2.5 rounded-xl text-sm select-none',
          isRemoving && 'pointer-events-none opacity-50',
        )}
        onClick={() => openMiniApp(appId)}
      >
        <span className="relative transition-transform group-hover:-translate-y-0.5">
          <MiniAppIcon app={{ ...app, name }} size={56} />
          {isAtWork && (
            <IndicatorLight
              color="green"
              size={8}
              animation={false}
              className="absolute -right-0.5 -bottom-0.5"
            />
          )}
        </span>
        <span className="w-full text-center">
          <MarqueeText>{name}</MarqueeText>
        </span>
      </button>
    </CommandContextMenu>
  )
}
