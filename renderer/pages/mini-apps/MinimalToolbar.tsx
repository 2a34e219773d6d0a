import type { MiniApp } from '@shared/data/miniApp'
import {
  AppWindowIcon,
  ArrowLeftIcon,
  ArrowRightIcon,
  EllipsisIcon,
  ExternalLinkIcon,
  type LucideIcon,
  RotateCwIcon,
} from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@renderer/components/kit'
import { openExternalMiniAppUrl, type Webview } from '@renderer/hooks/miniApps'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { askSite, openSiteWindow } from './siteWindow'

const logger = loggerService.withContext('MinimalToolbar')

interface MinimalToolbarProps {
  app: Pick<MiniApp, 'appId' | 'url'>
  /** Absent until the site is there. */
  webview: Webview | undefined
}

export function MinimalToolbar({ app, webview }: MinimalToolbarProps) {
  const { t } = useTranslation()
  const [opensLinksOutside, setOpensLinksOutside] = useState(true)
  const webviewId = webview?.id
  const url = webview?.url ?? app.url

  const go = (to: 'back' | 'forward' | 'reload') => {
    if (webviewId) askSite({ webviewId, to })
  }
  const chooseForLinks = (isExternal: boolean) => {
    if (!webviewId) return
    setOpensLinksOutside(isExternal)
    ipcApi
      .request('webview.set_open_link_external', { webviewId, isExternal })
      .catch((error: unknown) => logger.warn('The links of the site could not be led elsewhere', error))
  }
  return (
    <div
      role="toolbar"
      aria-label={t('title.apps')}
      className="pointer-events-auto flex h-[35px] items-center gap-0.5 border-b bg-background px-2"
    >
      <Tool
        icon={ArrowLeftIcon}
        label={t('common.back')}
        disabled={!webview?.canGoBack}
        onClick={() => go('back')}
      />
      <Tool
        icon={ArrowRightIcon}
        label={t('common.next')}
        disabled={!webview?.canGoForward}
        onClick={() => go('forward')}
      />
      <Tool
        icon={RotateCwIcon}
        label={t('common.refresh')}
        disabled={!webviewId}
        onClick={() => go('reload')}
      />
      <span className="mx-2 min-w-0 flex-1 truncate text-xs text-muted-foreground" title={url}>
        {URL.parse(url)?.host}
      </span>
      <Tool
        icon={ExternalLinkIcon}
        label={t('miniApp.open_in_browser')}
        onClick={() => openExternalMiniAppUrl(url)}
      />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Tool icon={EllipsisIcon} label={t('common.more')} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onSelect={() => openSiteWindow(url)}>
            <AppWindowIcon aria-hidden />
            {t('miniApp.open_window')}
          </DropdownMenuItem>
          <DropdownMenuCheckboxItem checked={opensLinksOutside} onCheckedChange={chooseForLinks}>
            {t('miniApp.link_outside')}
          </DropdownMenuCheckboxItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}

interface ToolProps extends ComponentProps<typeof Button> {
  icon: LucideIcon
  label: string
}

function Tool({ icon: Glyph, label, ...rest }: ToolProps) {
  return (
    <Button variant="ghost" size="icon-sm" aria-label={label} title={label} {...rest}>
      <Glyph aria-hidden size={16} />
    </Button>
  )
}
