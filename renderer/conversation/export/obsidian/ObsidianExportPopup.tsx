import type { ObsidianEntry } from '@shared/ipc/export'
import { useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  createPopup,
  EmptyState,
  Field,
  FieldLabel,
  FormDialog,
  Input,
  OptionSelect,
  type PopupComponentProps,
  Spinner,
  Switch,
} from '@renderer/components/kit'
import { TreeSelect } from '@renderer/components/tree-select'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { usePreference } from '@renderer/hooks/usePreference'

import { formatTime } from '../titles'
import { exportMarkdownToObsidian } from './exportToObsidian'
import {
  convertToTreeData,
  OBSIDIAN_METHODS,
  type ObsidianProcessingMethod,
  toObsidianContent,
} from './obsidianNote'

interface ObsidianExportProps extends PopupComponentProps<boolean> {
  title: string
  /** What becomes of the text where a note of this name exists. */
  processingMethod: ObsidianProcessingMethod
  makeMarkdown: (includesReasoning: boolean) => Promise<string>
}

/** Chooses a place in a vault, and hands the text over. */
function ObsidianExportDialog({ open, resolve, ...given }: ObsidianExportProps) {
  const { t } = useTranslation()
  const ids = {
    vault: useId(),
    folder: useId(),
    title: useId(),
    method: useId(),
    created: useId(),
    source: useId(),
    tags: useId(),
    thoughts: useId(),
  }
  const { vaults, vault, setVault, entries, isLoading, failed } = useVaults()
  const [title, setTitle] = useState(given.title)
  const [isOwnTitle, setIsOwnTitle] = useState(false)
  const [method, setMethod] = useState(given.processingMethod)
  const [folder, setFolder] = useState('')
  const [matter, setMatter] = useState(() => ({
    created: formatTime(undefined, '-').slice(0, 10),
    source: 'Vorelith',
    tags: '',
  }))
  const [includesReasoning, setIncludesReasoning] = useState(false)
  const [error, setError] = useState<string>()
  const [isSending, setIsSending] = useState(false)
  const treeData = useMemo(
    () =>
      convertToTreeData(
        entries,
        t('chat.topics.export.obsidian_root_directory'),
        <span aria-hidden className="mr-1">
          📄
        </span>,
      ),
    [entries, t],
  )

  const chooseFolder = (value: string) => {
    setFolder(value)
    const entry = value ? entries.find(({ path }) => path === value) : undefined
    if (entry?.type === 'markdown') {
      setTitle(entry.name.replace(/\.md$/, ''))
      setIsOwnTitle(false)
      setMethod(OBSIDIAN_METHODS.APPEND)
    } else if (entry) {
      setMethod(OBSIDIAN_METHODS.NEW_OR_OVERWRITE)
      if (!isOwnTitle) setTitle(given.title)
    }
  }
  const chooseVault = (name: string) => {
    setVault(name)
    setFolder('')
    setError(undefined)
  }

  const send = async () => {
    if (!vault) return setError(t('chat.topics.export.obsidian_no_vault_selected'))
    setIsSending(true)
    const isDone = await exportMarkdownToObsidian({
      vault,
      folder,
      title,
      processingMethod: method,
      makeContent: async () =>
        toObsidianContent(await given.makeMarkdown(includesReasoning), method, {
          title,
          ...matter,
        }),
    })
    setIsSending(false)
    if (isDone) resolve(true)
  }

  const loading = <Spinner aria-label={t('chat.topics.export.obsidian_loading')} />
  const failure = failed && <ReadFailure error={failed.error!} onRetry={failed.refetch} className="min-w-0" />
  const nothing = (key: string) => (
    <EmptyState compact className="p-0" preset="no-resource" description={t(key)} />
  )
  return (
    <FormDialog
      open={open}
      size="sm"
      title={t('chat.topics.export.obsidian')}
      submitLabel={t('chat.topics.export.title')}
      isBusy={isSending}
      error={error}
      canLeave
      onSubmit={send}
      onClose={() => resolve(false)}
    >
      <Field>
        <FieldLabel htmlFor={ids.vault}>{t('chat.topics.export.obsidian_vault')}</FieldLabel>
        <div data-ui="ui.render-vault-selector">
          {vaults.length === 0 ? (
            isLoading ? (
              loading
            ) : (
              (failure ?? nothing('chat.topics.export.obsidian_no_vaults'))
            )
          ) : (
            <OptionSelect
              id={ids.vault}
              className="w-full"
              value={vault}
              disabled={isLoading}
              placeholder={t('chat.topics.export.obsidian_vault_placeholder')}
              options={vaults.map(({ name }) => ({ value: name, label: name }))}
              onValueChange={chooseVault}
            />
          )}
        </div>
      </Field>
      <Field>
        <FieldLabel htmlFor={ids.folder}>{t('chat.topics.export.obsidian_path')}</FieldLabel>
        <div data-ui="ui.render-path-selector">
          {isLoading ? (
            loading
          ) : vault && failure ? (
            failure
          ) : vault ? (
            <TreeSelect
              key={vault}
              id={ids.folder}
              value={folder}
              treeData={treeData}
              placeholder={t('chat.topics.export.obsidian_path_placeholder')}
              searchPlaceholder={t('common.search')}
              emptyText={t('common.no_results')}
              expandLabel={t('common.expand')}
              collapseLabel={t('common.collapse')}
              onChange={chooseFolder}
            />
          ) : (
            nothing('chat.topics.export.obsidian_select_vault_first')
          )}
        </div>
      </Field>
      <Field>
        <FieldLabel htmlFor={ids.title}>{t('chat.topics.export.obsidian_title')}</FieldLabel>
        <Input
          id={ids.title}
          dir="auto"
          value={title}
          onChange={({ target }) => {
            setTitle(target.value)
            setIsOwnTitle(true)
          }}
        />
      </Field>
      <Field>
        <FieldLabel htmlFor={ids.method}>{t('chat.topics.export.obsidian_method')}</FieldLabel>
        <OptionSelect
          id={ids.method}
          className="w-full"
          value={method}
          options={Object.entries(METHOD_LABELS).map(([value, labelKey]) => ({
            value: value as ObsidianProcessingMethod,
            label: t(labelKey),
          }))}
          onValueChange={setMethod}
        />
      </Field>
      {method === OBSIDIAN_METHODS.NEW_OR_OVERWRITE && (
        <div className="grid grid-cols-3 gap-2">
          {(['created', 'source', 'tags'] as const).map((name) => (
            <Field key={name}>
              <FieldLabel htmlFor={ids[name]}>{t(`chat.topics.export.obsidian_${name}`)}</FieldLabel>
              <Input
                id={ids[name]}
                dir="auto"
                value={matter[name]}
                onChange={({ target }) => setMatter((now) => ({ ...now, [name]: target.value }))}
              />
            </Field>
          ))}
        </div>
      )}
      <Field orientation="horizontal">
        <FieldLabel htmlFor={ids.thoughts}>{t('chat.topics.export.obsidian_reasoning')}</FieldLabel>
        <Switch id={ids.thoughts} checked={includesReasoning} onCheckedChange={setIncludesReasoning} />
      </Field>
    </FormDialog>
  )
}

const METHOD_LABELS: Record<ObsidianProcessingMethod, string> = {
  '1': 'chat.topics.export.obsidian_method_append',
  '2': 'chat.topics.export.obsidian_method_prepend',
  '3': 'chat.topics.export.obsidian_method_overwrite',
}

/** The vaults of this computer, and what is in the chosen one; first that of the settings. */
function useVaults() {
  const [standard] = usePreference('data.integration.obsidian.default_vault')
  const [chosen, setVault] = useState<string>()
  const found = useIpcQuery('export.obsidian.get_vaults')
  const vaults = found.data ?? NO_VAULTS
  const vault = chosen ?? (vaults.find(({ name }) => name === standard) ?? vaults[0])?.name
  const files = useIpcQuery(
    'export.obsidian.get_files',
    { vaultName: vault! },
    { enabled: vault !== undefined },
  )
  return {
    vaults,
    vault,
    setVault,
    entries: files.data ?? NO_ENTRIES,
    isLoading: found.isLoading || files.isLoading,
    failed: [found, files].find(({ error }) => error),
  }
}

const NO_VAULTS: readonly { name: string }[] = []
const NO_ENTRIES: ObsidianEntry[] = []

/** True once an export went through. */
export const ObsidianExportPopup = createPopup(ObsidianExportDialog, { dismissResult: false })
