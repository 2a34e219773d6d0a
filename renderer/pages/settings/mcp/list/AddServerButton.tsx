import type { CreateMcpServer } from '@shared/data/mcp'
import { BracesIcon, PackageIcon, PencilLineIcon, PlusIcon } from 'lucide-react'
import { type ChangeEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  popup,
} from '@renderer/components/kit'
import { useMcpServerMutations, useMcpServers } from '@renderer/hooks/mcpServers'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'

import { useServerActions } from '../useServerActions'
import { AddServerDialog } from './AddServerDialog'
import { ImportDialog } from './ImportDialog'
import { toPackagedServer } from './packagedServer'

/** By hand, from a document that describes servers, or from a package. */
export function AddServerButton({ onAdded }: { onAdded: (id: string) => void }) {
  const { t } = useTranslation()
  const { mcpServers } = useMcpServers()
  const { createMcpServer, updateMcpServer } = useMcpServerMutations()
  const { switchServer } = useServerActions()
  const [dialog, setDialog] = useState<'manual' | 'json'>()
  const [isInstalling, setIsInstalling] = useState(false)
  const file = useRef<HTMLInputElement>(null)
  const close = () => setDialog(undefined)

  const install = async (event: ChangeEvent<HTMLInputElement>) => {
    const [chosen] = event.target.files ?? []
    event.target.value = '' // The same file may be chosen again.
    if (!chosen) return
    setIsInstalling(true)
    try {
      const isOld = chosen.name.toLowerCase().endsWith('.dxt')
      const buffer = new Uint8Array(await chosen.arrayBuffer())
      const result = await ipcApi.request(isOld ? 'mcp.package.upload_dxt' : 'mcp.package.upload_mcpb', {
        buffer,
        fileName: chosen.name,
      })
      if (!result.success) throw new Error(result.error)
      const server = toPackagedServer(result.data)
      const existing = mcpServers.find(({ dxtPath }) => dxtPath === server.dxtPath)
      // A newer version keeps what the person has filled in.
      const { id } = existing
        ? await updateMcpServer(existing.id, { dxtVersion: server.dxtVersion, logoUrl: server.logoUrl })
        : await createMcpServer(server)
      onAdded(id)
    } catch (error) {
      void popup.error({
        title: t('settings.mcp.installError'),
        content: formatErrorMessage(error),
        centered: true,
      })
    } finally {
      setIsInstalling(false)
    }
  }

  /** Who has typed it in wants to use it. */
  const addByHand = async (fields: CreateMcpServer) => {
    const server = await createMcpServer(fields)
    close()
    onAdded(server.id)
    void switchServer(server, true)
  }
  const addAll = async (servers: readonly CreateMcpServer[]) => {
    const ids: string[] = []
    for (const server of servers) ids.push((await createMcpServer(server)).id)
    close()
    if (ids.length === 1) onAdded(ids[0]!)
  }

  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="outline" size="sm" loading={isInstalling}>
            {!isInstalling && <PlusIcon aria-hidden />}
            {t('settings.mcp.addServer.label')}
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onSelect={() => setDialog('manual')}>
            <PencilLineIcon aria-hidden />
            {t('settings.mcp.addServer.manual')}
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={() => setDialog('json')}>
            <BracesIcon aria-hidden />
            {t('settings.mcp.addServer.importFrom.json')}
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={() => file.current?.click()}>
            <PackageIcon aria-hidden />
            {t('settings.mcp.addServer.importFrom.package')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <input
        ref={file}
        type="file"
        accept=".mcpb,.dxt"
        hidden
        aria-label={t('settings.mcp.addServer.importFrom.package')}
        onChange={(event) => void install(event)}
      />
      {dialog === 'manual' && <AddServerDialog onAdd={addByHand} onClose={close} />}
      {dialog === 'json' && <ImportDialog onImport={addAll} onClose={close} />}
    </>
  )
}
