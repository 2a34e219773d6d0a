import type { McpServerRecord } from '@shared/data/mcp'
import { ArrowLeftIcon, TrashIcon } from 'lucide-react'
import { Suspense, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  Alert,
  Button,
  Form,
  IconButton,
  Scrollbar,
  Switch,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  UnsavedInput,
  useWatch,
} from '@renderer/components/kit'
import { useMcpRuntimeStatus, useMcpServer, useMcpServerTitle } from '@renderer/hooks/mcpServers'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { useAskingNavigate, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { ServerFields } from '../ServerFields'
import { ServerLogo } from '../ServerLogo'
import { ServerStatus } from '../ServerStatus'
import { useServerActions } from '../useServerActions'
import { McpDescription } from './McpDescription'
import { Prompts, Resources } from './Offers'
import { ServerLogs } from './ServerLogs'
import { McpToolsSection } from './tools/McpToolsSection'
import { useOffers } from './useOffers'
import { useServerForm } from './useServerForm'

const LIST = '/settings/mcp/servers'

export function ServerPage({ serverId }: { serverId: string }) {
  const { server, isLoading, error, refetch } = useMcpServer(serverId)
  if (error) return <ReadFailure error={error} onRetry={refetch} />
  if (isLoading || !server) return null
  return (
    <Suspense>
      <McpSettingsContent server={server} />
    </Suspense>
  )
}

/** One server: what it is, what it offers, and what it says. */
function McpSettingsContent({ server }: { server: McpServerRecord }) {
  const { t } = useTranslation()
  const navigate = useTabNavigate()
  const leaveFor = useAskingNavigate()
  const { switchServer, connectServer, removeServer } = useServerActions()
  const title = useMcpServerTitle()(server.name)
  const status = useMcpRuntimeStatus(server)
  const tools = useSharedCacheValue(`mcp.tools.${server.id}`) ?? []
  const { prompts, resources, version } = useOffers(server.id, status.state === 'connected')
  const [isSwitching, setIsSwitching] = useState(false)
  const { form, hasUnsavedStart, submit } = useServerForm(server)
  const { isDirty, isSubmitting } = form.formState

  const toggle = async (isActive: boolean) => {
    // First the person sees that the changes are stored, then the server runs with them.
    if (isActive && isDirty) return submit()
    if (isActive && !(await form.trigger())) return undefined
    setIsSwitching(true)
    await switchServer(server, isActive)
    setIsSwitching(false)
    return undefined
  }

  const tabs = [
    { value: 'general', label: t('settings.mcp.tabs.general') },
    { value: 'tools', label: t('settings.mcp.tabs.tools'), count: tools.length },
    { value: 'prompts', label: t('settings.mcp.tabs.prompts'), count: prompts.length },
    { value: 'resources', label: t('settings.mcp.tabs.resources'), count: resources.length },
    { value: 'logs', label: t('settings.mcp.tabs.logs') },
  ]
  return (
    <Tabs defaultValue="general" variant="line" className="h-full min-w-0 flex-1 gap-0">
      <Form {...form}>
        <UnsavedStart isThere={hasUnsavedStart} />
      </Form>
      <header className="mx-auto w-full max-w-180 shrink-0 px-6 pt-1.5 @max-xl/settings:px-3">
        <div className="flex min-h-11 items-center gap-3">
          <IconButton className="-ml-1.5" label={t('common.back')} onClick={() => leaveFor(LIST)}>
            <ArrowLeftIcon aria-hidden />
          </IconButton>
          <ServerLogo server={server} />
          <div className="flex min-w-0 grow flex-col">
            <h1 className="truncate text-[15px] font-semibold" title={title}>
              {title}
              {version && <span className="ml-1 text-xs font-normal text-muted-foreground"> {version}</span>}
            </h1>
            <ServerStatus server={server} />
          </div>
          {isDirty && (
            <Button size="sm" loading={isSubmitting} onClick={() => void submit()}>
              {t('common.save')}
            </Button>
          )}
          <IconButton
            label={t('common.delete')}
            onClick={async () => {
              if (await removeServer(server)) navigate(LIST)
            }}
          >
            <TrashIcon aria-hidden />
          </IconButton>
          <Switch
            size="sm"
            aria-label={server.name}
            checked={server.isActive}
            loading={isSwitching}
            onCheckedChange={(isActive) => void toggle(isActive)}
          />
        </div>
        <TabsList className="mt-2">
          {tabs.map(({ value, label, count }) => (
            <TabsTrigger key={value} value={value}>
              {label}
              {count ? <span className="text-xs text-muted-foreground tabular-nums">{count}</span> : null}
            </TabsTrigger>
          ))}
        </TabsList>
      </header>
      <Scrollbar className="min-h-0 flex-1">
        <div className="mx-auto flex w-full max-w-180 flex-col gap-5 px-6 pt-5 pb-16 @max-xl/settings:px-3">
          {status.state === 'error' && (
            <Alert
              type="error"
              showIcon
              message={status.lastError ?? t('settings.mcp.startError')}
              action={
                <Button
                  size="sm"
                  variant="outline"
                  // Whoever has just corrected the address means the new one.
                  onClick={() => (isDirty ? submit() : connectServer(server.id))}
                >
                  {t('settings.mcp.connect')}
                </Button>
              }
            />
          )}
          {status.state === 'connected' && (
            <p className="text-xs text-muted-foreground">{t('settings.mcp.choose_where_used')}</p>
          )}
          <TabsContent value="general" className="flex flex-col gap-5">
            {server.shouldConfig && !server.isActive && (
              <Alert type="info" showIcon message={t('settings.mcp.configFirst')} />
            )}
            <Form {...form}>
              <ServerFields server={server} />
            </Form>
            {server.searchKey && <McpDescription searchKey={server.searchKey} />}
          </TabsContent>
          <TabsContent value="tools">
            <McpToolsSection server={server} tools={tools} />
          </TabsContent>
          <TabsContent value="prompts">
            <Prompts prompts={prompts} />
          </TabsContent>
          <TabsContent value="resources">
            <Resources resources={resources} />
          </TabsContent>
          <TabsContent value="logs">
            <ServerLogs serverId={server.id} />
          </TabsContent>
        </div>
      </Scrollbar>
    </Tabs>
  )
}

/** Follows every letter, which the page needn't. */
function UnsavedStart({ isThere }: { isThere: () => boolean }) {
  useWatch()
  return <UnsavedInput when={isThere()} />
}
