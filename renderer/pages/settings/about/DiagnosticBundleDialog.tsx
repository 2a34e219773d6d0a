import type { IpcOutput } from '@shared/ipc'
import { diagnosticsErrorCodes, type DiagnosticsRange, diagnosticsRangeSchema } from '@shared/ipc/diagnostics'
import type { TFunction } from 'i18next'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Alert,
  Button,
  Checkbox,
  copyText,
  createPopup,
  FormDialog,
  OptionSelect,
  type PopupComponentProps,
  Switch,
  toast,
} from '@renderer/components/kit'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { formatFileSize } from '@renderer/i18n/formats'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { mailLink, SUPPORT_EMAIL } from './supportMail'

const RANGE_TRANSLATION_KEYS: Record<DiagnosticsRange, string> = {
  hour: 'settings.about.diagnostics.range.last_hour',
  day: 'settings.about.diagnostics.range.last_day',
  week: 'settings.about.diagnostics.range.last_week',
  month: 'settings.about.diagnostics.range.last_month',
}

type SavedBundle = Extract<IpcOutput<'diagnostics.bundle.export'>, { status: 'saved' }>
type ExportState = { status: 'idle' | 'saving' } | { status: 'saved'; result: SavedBundle }

/** A file for support. The person chooses what goes in, and agrees to it before each export. */
function DiagnosticDialog({
  version,
  open,
  resolve,
}: PopupComponentProps<void> & { version: string | undefined }) {
  const { t } = useTranslation()
  const [range, setRange] = useState<DiagnosticsRange>('day')
  const [includeLogs, setIncludeLogs] = useState(true)
  const [includeTraces, setIncludeTraces] = useState(true)
  const [hasConsent, setHasConsent] = useState(false)
  const [state, setState] = useState<ExportState>({ status: 'idle' })
  const [mustCopyAddress, setMustCopyAddress] = useState(false)
  const { data: found, error } = useIpcQuery('diagnostics.bundle.inspect', { range })
  const sources: Partial<NonNullable<typeof found>> | undefined = error ? {} : found
  const consentId = useId()

  const effectiveIncludeLogs = includeLogs && isAvailable(sources?.logs)
  const effectiveIncludeTraces = includeTraces && isAvailable(sources?.traces)
  const includesSensitiveData = effectiveIncludeLogs || effectiveIncludeTraces
  const isSaving = state.status === 'saving'
  const canExport = !isSaving && sources !== undefined && (hasConsent || !includesSensitiveData)

  const performExport = async () => {
    if (!canExport) return
    if (includesSensitiveData) setHasConsent(false)
    setState({ status: 'saving' })
    try {
      const result = await ipcApi.request('diagnostics.bundle.export', {
        includeLogs: effectiveIncludeLogs,
        includeTraces: effectiveIncludeTraces,
        range,
      })
      if (result.status === 'busy') toast.error(t('settings.about.diagnostics.errors.busy'))
      setState(result.status === 'saved' ? { status: 'saved', result } : { status: 'idle' })
    } catch (error) {
      const { code } = error as { code?: string }
      if (code === diagnosticsErrorCodes.DESTINATION_INSIDE_SOURCE)
        toast.error(t('settings.about.diagnostics.errors.destination_conflict'))
      else
        tellFailure(
          error,
          'settings.about.diagnostics.errors.export_failed',
          'Failed to export diagnostic bundle',
        )
      setState({ status: 'idle' })
    }
  }

  const handleContactSupport = async ({ bundleId, fileName }: SavedBundle) => {
    const subject = t('settings.about.diagnostics.mail.subject', { bundleId })
    const body = t('settings.about.diagnostics.mail.body', {
      bundleId,
      fileName,
      platform: window.runtime.process.platform,
      range: t(RANGE_TRANSLATION_KEYS[range]),
      version: version ?? t('settings.about.diagnostics.unknown'),
      interpolation: { escapeValue: false },
    })
    try {
      await ipcApi.request('system.shell.open_website', mailLink(SUPPORT_EMAIL, subject, body))
    } catch (error) {
      setMustCopyAddress(true)
      tellFailure(
        error,
        'settings.about.diagnostics.errors.email_client_failed',
        'Failed to open support email client',
      )
    }
  }

  return (
    <FormDialog
      open={open}
      data-ui="settings.diagnostic-bundle"
      title={t('settings.about.diagnostics.title')}
      description={t('settings.about.diagnostics.help')}
      note={
        state.status === 'saved' &&
        SUPPORT_EMAIL && (
          <>
            {mustCopyAddress && (
              <Button type="button" variant="outline" onClick={() => void copyText(SUPPORT_EMAIL)}>
                {t('settings.about.diagnostics.copy_address')}
              </Button>
            )}
            <Button type="button" variant="outline" onClick={() => void handleContactSupport(state.result)}>
              {t('settings.about.diagnostics.contact_support')}
            </Button>
          </>
        )
      }
      submitLabel={t('settings.about.diagnostics.export')}
      cancelLabel={null}
      canSubmit={canExport}
      isBusy={isSaving}
      onSubmit={performExport}
      onClose={resolve}
    >
      <div className="flex flex-col divide-y rounded-lg border">
        <div className="flex items-center justify-between gap-4 px-3 py-2 text-sm">
          {t('settings.about.diagnostics.range.label')}
          <OptionSelect
            size="sm"
            aria-label={t('settings.about.diagnostics.range.label')}
            align="end"
            value={range}
            disabled={isSaving}
            options={diagnosticsRangeSchema.options.map((option) => ({
              value: option,
              label: t(RANGE_TRANSLATION_KEYS[option]),
            }))}
            onValueChange={setRange}
          />
        </div>
        <SourceRow
          title={t('settings.about.diagnostics.sources.logs')}
          description={sourceDescription(t, sources?.logs, !sources)}
          checked={effectiveIncludeLogs}
          disabled={isSaving || !isAvailable(sources?.logs)}
          onCheckedChange={setIncludeLogs}
        />
        <SourceRow
          title={t('settings.about.diagnostics.sources.traces')}
          description={sourceDescription(t, sources?.traces, !sources)}
          checked={effectiveIncludeTraces}
          disabled={isSaving || !isAvailable(sources?.traces)}
          onCheckedChange={setIncludeTraces}
        />
      </div>
      {includesSensitiveData && (
        <div className="flex items-center gap-2.5 text-sm">
          <Checkbox
            id={consentId}
            size="sm"
            checked={hasConsent}
            disabled={isSaving}
            onCheckedChange={(checked) => setHasConsent(checked === true)}
          />
          <label htmlFor={consentId}>{t('settings.about.diagnostics.consent')}</label>
        </div>
      )}
      {state.status === 'saved' && (
        <Alert
          type="success"
          showIcon
          message={t('settings.about.diagnostics.saved')}
          description={
            <span className="wrap-anywhere select-text">
              {t('settings.about.diagnostics.saved_as', state.result)}
            </span>
          }
        />
      )}
    </FormDialog>
  )
}

export const DiagnosticBundleDialog = createPopup(DiagnosticDialog)

type Source = IpcOutput<'diagnostics.bundle.inspect'>['logs']

const isAvailable = (source: Source | undefined): boolean => source !== undefined && source.files > 0

function sourceDescription(t: TFunction, source: Source | undefined, isInspectionPending: boolean): string {
  if (isInspectionPending) return t('settings.about.diagnostics.sources.inspecting')
  if (!source || !isAvailable(source)) return t('settings.about.diagnostics.sources.unavailable')
  const size = formatFileSize(source.bytes)
  return t('settings.about.diagnostics.sources.summary', { count: source.files, size })
}

interface SourceRowProps {
  title: string
  description: string
  checked: boolean
  disabled: boolean
  onCheckedChange: (checked: boolean) => void
}

function SourceRow({ title, description, ...control }: SourceRowProps) {
  return (
    <div
      data-ui="settings.source-row"
      className="flex items-center justify-between gap-4 px-3 py-2.5 text-sm"
    >
      <span>
        {title}
        <span className="block text-xs text-muted-foreground">{description}</span>
      </span>
      <Switch size="sm" aria-label={title} {...control} />
    </div>
  )
}
