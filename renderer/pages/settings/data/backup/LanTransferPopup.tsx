import type { LanTransferState } from '@shared/ipc/lanTransfer'
import { useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  createPopup,
  FormDialog,
  Input,
  isMac,
  isWin,
  type PopupComponentProps,
  RadioGroup,
  RadioGroupItem,
  Spinner,
  toast,
} from '@renderer/components/kit'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import { StageProgress, useStage } from './StageProgress'

const logger = loggerService.withContext('LanTransferPopup')

/** As on this computer. */
const RECEIVE = isWin
  ? String.raw`"%LOCALAPPDATA%\Programs\Vorelith\Vorelith.exe" --receive-backups "%USERPROFILE%\Backups"`
  : `${isMac ? '/Applications/Vorelith.app/Contents/MacOS/Vorelith' : '~/.local/opt/Vorelith/vorelith'} --receive-backups ~/Backups`

const logFailure = (error: unknown) => logger.warn('LAN transfer request failed', error)

/** Makes a backup and hands it to a device on the same network. */
function LanTransferDialog({ open, resolve }: PopupComponentProps<void>) {
  const { t } = useTranslation()
  const { peers, lastError } = usePeers()
  const [chosenId, setChosenId] = useState<string>()
  const [pairingCode, setPairingCode] = useState('')
  const [isSending, setIsSending] = useState(false)
  const [stage, clearStage] = useStage('backup.progress')
  const [sentPercent, setSentPercent] = useState<number>()
  const codeId = useId()
  useIpcOn('lan_transfer.event', (event) => {
    if (event.type === 'file_transfer_progress') setSentPercent(event.progress)
  })

  const peer = peers.find(({ id }) => id === chosenId) ?? peers[0]
  const code = pairingCode.trim()

  const send = async (peerId: string) => {
    setIsSending(true)
    try {
      await ipcApi.request('lan_transfer.connect', { peerId, pairingCode: code })
      await sendBackup()
      toast.success(t('settings.data.lan.sent'))
      resolve()
    } catch (error) {
      tellFailure(error, 'settings.data.lan.failed', 'Failed to send a backup')
    } finally {
      ipcApi.request('lan_transfer.disconnect').catch(logFailure)
      clearStage()
      setSentPercent(undefined)
      setIsSending(false)
    }
  }

  const cancel = () => (isSending ? ipcApi.request('lan_transfer.cancel').catch(logFailure) : resolve())

  return (
    <FormDialog
      open={open}
      data-ui="settings.lan-transfer"
      title={t('settings.data.lan.title')}
      description={t('settings.data.lan.help')}
      submitLabel={t('settings.data.lan.open')}
      canSubmit={Boolean(peer && code)}
      isBusy={isSending}
      onSubmit={() => send(peer!.id)}
      onClose={resolve}
      onCancel={isSending && sentPercent === undefined ? undefined : cancel}
    >
      {sentPercent !== undefined ? (
        <StageProgress stage="uploading" progress={sentPercent} total={100} texts="backup.progress" />
      ) : (
        isSending && stage && <StageProgress {...stage} texts="backup.progress" />
      )}
      {!isSending && peers.length === 0 && (
        <div className="flex flex-col gap-2 py-2 text-sm text-muted-foreground">
          <p role="status" className="flex items-center gap-2">
            {lastError ?? (
              <>
                <Spinner aria-hidden /> {t('settings.data.lan.searching')}
              </>
            )}
          </p>
          <p>{t('settings.data.lan.receive')}</p>
          <code className="rounded-lg bg-muted px-3 py-2 text-xs break-all text-foreground select-text">
            {RECEIVE}
          </code>
        </div>
      )}
      {!isSending && peer && (
        <>
          <RadioGroup value={peer.id} onValueChange={setChosenId}>
            {peers.map(({ id, name, host }) => (
              <label key={id} className="flex items-center gap-2.5 text-sm">
                <RadioGroupItem value={id} size="sm" />
                <span className="min-w-0 grow truncate">{name}</span>
                <span className="text-xs text-muted-foreground">{host}</span>
              </label>
            ))}
          </RadioGroup>
          <div className="flex flex-col gap-1.5 text-sm">
            <label htmlFor={codeId}>{t('settings.data.lan.code')}</label>
            <Input
              id={codeId}
              value={pairingCode}
              autoComplete="off"
              spellCheck={false}
              placeholder={t('settings.data.lan.code_help')}
              onChange={(event) => setPairingCode(event.target.value)}
            />
          </div>
        </>
      )}
    </FormDialog>
  )
}

export const LanTransferPopup = createPopup(LanTransferDialog)

/** The archive lies on this disk only as long as it is sent. */
async function sendBackup(): Promise<void> {
  const { path } = await ipcApi.request('lan_transfer.create_backup')
  try {
    const { success, error } = await ipcApi.request('lan_transfer.send_file', { filePath: path })
    if (!success) throw new Error(error)
  } finally {
    ipcApi.request('lan_transfer.delete_backup', { path }).catch(logFailure)
  }
}

/** Looks for devices as long as the dialog is open. */
function usePeers(): LanTransferState {
  const [state, setState] = useState<LanTransferState>({ peers: [] })
  useIpcOn('lan_transfer.state_changed', setState)
  useEffect(() => {
    ipcApi.request('lan_transfer.start_scan').catch(logFailure)
    return () => void ipcApi.request('lan_transfer.stop_scan').catch(logFailure)
  }, [])
  return state
}
