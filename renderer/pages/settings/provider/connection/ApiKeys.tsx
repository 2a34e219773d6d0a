import { type ApiKeyEntry, maskApiKey, type Provider } from '@shared/data/provider'
import { CheckIcon, CopyIcon, PencilIcon, PlusIcon, Trash2Icon, XIcon } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, copyText, IconButton, Input, popup, Switch } from '@renderer/components/kit'
import { SettingHelpText } from '@renderer/components/settings'
import { useMutation } from '@renderer/hooks/dataApi'
import { useProviderApiKeys } from '@renderer/hooks/providers'
import { labelled, withNote } from '@renderer/i18n/formats'
import { telling } from '@renderer/services/tellFailure'

import { parseApiKeys, toApiKeyEntries, validateApiKey } from './keyList'

interface ApiKeyDraft {
  label: string
  key: string
}

interface ApiKeyProps {
  provider: Provider
  /** A key has come: the models that it opens can be fetched. */
  onKeyAdded: () => void
}

/** The keys of a provider, one a row. Requests take turns between those that are switched on. */
export function ApiKeys({ provider, onKeyAdded }: ApiKeyProps) {
  const providerId = provider.id
  // Servers on one's own computer and the like may not ask for any.
  const isOptional = provider.authOptional === true || !provider.presetProviderId
  const { t } = useTranslation()
  const { data, isLoading } = useProviderApiKeys(providerId)
  const refresh = ['/providers', `/providers/${providerId}`, `/providers/${providerId}/*`]
  const replacing = useMutation('PUT', '/providers/:providerId/api-keys', { refresh })
  const deleting = useMutation('DELETE', '/providers/:providerId/api-keys/:keyId', { refresh })
  const isSaving = replacing.isLoading || deleting.isLoading
  /** The id of the key that is being changed, or "new". */
  const [editedId, setEditedId] = useState<string>()
  const [draft, setDraft] = useState<ApiKeyDraft>(EMPTY_DRAFT)
  const [error, setError] = useState<string>()
  const keys = data?.keys ?? []
  const isAdding = editedId === 'new' || (keys.length === 0 && editedId === undefined)
  // As high as what will stand here.
  if (isLoading) return <div className={provider.apiKeys.length > 0 ? 'min-h-24' : 'min-h-12'} />

  const edit = (id: string | undefined, next: ApiKeyDraft = EMPTY_DRAFT) => {
    setEditedId(id)
    setDraft(next)
    setError(undefined)
  }
  const store = telling(
    (entries: ApiKeyEntry[]) => replacing.trigger({ params: { providerId }, body: { keys: entries } }),
    'settings.provider.save_failed',
  )
  const remove = telling(async ({ id: keyId, label, key }: ApiKeyEntry) => {
    // Services show a key once.
    const title = t('common.delete_question', { name: label || maskApiKey(key) })
    // Others may have come while the question was open.
    if (await popup.confirmDeletion({ title })) await deleting.trigger({ params: { providerId, keyId } })
  }, 'common.delete_failed')
  const save = async () => {
    if (isSaving) return
    const edited = keys.find(({ id }) => id === editedId)
    // The buttons take no press while something is saved, and one of them may have led away from the field.
    if (edited?.key === draft.key && (edited.label ?? '') === draft.label) return edit(undefined)
    const others = keys.filter(({ id }) => id !== editedId).map(({ key }) => key)
    const added = isAdding ? parseApiKeys(draft.key) : [draft.key.trim()]
    for (const key of added.length ? added : ['']) {
      const check = validateApiKey(
        key,
        others,
        t('settings.provider.api.key.error.empty'),
        t('settings.provider.api.key.error.duplicate'),
      )
      if (!check.isValid) return setError(check.error)
    }
    const label = draft.label.trim() || undefined
    const isStored = await store(
      isAdding
        ? withLabel(addKeys(keys, added), added, label)
        : keys.map((entry) => (entry.id === editedId ? { ...entry, key: added[0]!, label } : entry)),
    )
    if (!isStored) return
    if (isAdding) onKeyAdded()
    edit(undefined)
  }

  const draftRow = (canCancel: boolean) => (
    <div className="flex flex-col gap-1 px-4 py-2">
      <ApiKeyDraftRow
        draft={draft}
        saving={isSaving}
        invalid={error !== undefined}
        isOptional={isOptional}
        autoFocus={!isOptional || keys.length > 0 || editedId !== undefined}
        onChange={(next) => {
          setDraft(next)
          setError(undefined)
        }}
        onSave={() => void save()}
        onCancel={canCancel ? () => edit(undefined) : undefined}
      />
      {error && (
        <SettingHelpText role="alert" className="text-destructive">
          {error}
        </SettingHelpText>
      )}
    </div>
  )

  return (
    <>
      {keys.map((entry) =>
        entry.id === editedId ? (
          <div key={entry.id}>{draftRow(true)}</div>
        ) : (
          <ApiKeyDisplayRow
            key={entry.id}
            entry={entry}
            saving={isSaving}
            onEdit={() => edit(entry.id, { label: entry.label ?? '', key: entry.key })}
            onRemove={() => void remove(entry)}
            onToggleEnabled={(isEnabled) =>
              void store(keys.map((other) => (other === entry ? { ...entry, isEnabled } : other)))
            }
          />
        ),
      )}
      {isAdding ? (
        draftRow(keys.length > 0)
      ) : (
        <div className="flex items-center justify-between gap-4 px-4 py-1.5">
          <SettingHelpText>{keys.length > 1 && t('settings.provider.api_key.tip')}</SettingHelpText>
          <Button variant="ghost" size="sm" className="-mr-2" onClick={() => edit('new')}>
            <PlusIcon aria-hidden />
            {t('settings.provider.api_key.add')}
          </Button>
        </div>
      )}
    </>
  )
}

const EMPTY_DRAFT: ApiKeyDraft = { label: '', key: '' }

const addKeys = (keys: readonly ApiKeyEntry[], added: readonly string[]): ApiKeyEntry[] => {
  const enabled = keys.filter(({ isEnabled }) => isEnabled).map(({ key }) => key)
  return toApiKeyEntries([...enabled, ...added].join('\n'), { keys })
}

const withLabel = (entries: ApiKeyEntry[], added: readonly string[], label: string | undefined) =>
  entries.map((entry) => (label && added.includes(entry.key) ? { ...entry, label } : entry))

interface ApiKeyDisplayRowProps {
  entry: ApiKeyEntry
  saving: boolean
  onEdit: () => void
  onRemove: () => void
  onToggleEnabled: (isEnabled: boolean) => void
}

function ApiKeyDisplayRow({ entry, saving, onEdit, onRemove, onToggleEnabled }: ApiKeyDisplayRowProps) {
  const { t } = useTranslation()
  const name = entry.label || t('settings.provider.api_key.unnamed')
  const copy = () => void copyText(entry.key)
  return (
    <div
      data-ui="settings.api-key-display-row"
      className="group flex min-h-12 items-center justify-between gap-4 px-4 py-1.5"
    >
      <div className="flex min-w-0 flex-col items-start">
        <span className="max-w-full truncate text-sm">{name}</span>
        <button
          type="button"
          data-ui="settings.api-key-display-row.action.copy"
          title={t('settings.provider.api_key.copy')}
          className="max-w-full truncate font-mono text-xs text-muted-foreground hover:text-foreground"
          onClick={copy}
        >
          {maskApiKey(entry.key)}
        </button>
      </div>
      <div className="flex shrink-0 items-center gap-0.5">
        <RowButton
          action="copy"
          label={t('settings.provider.api_key.copy')}
          name={name}
          icon={<CopyIcon aria-hidden />}
          disabled={saving}
          onClick={copy}
        />
        <RowButton
          action="edit"
          label={t('common.edit')}
          name={name}
          icon={<PencilIcon aria-hidden />}
          disabled={saving}
          onClick={onEdit}
        />
        <RowButton
          action="remove"
          label={t('common.delete')}
          name={name}
          icon={<Trash2Icon aria-hidden />}
          disabled={saving}
          onClick={onRemove}
        />
        <Switch
          size="sm"
          className="ml-2"
          aria-label={name}
          checked={entry.isEnabled}
          disabled={saving}
          onCheckedChange={onToggleEnabled}
        />
      </div>
    </div>
  )
}

interface RowButtonProps {
  action: string
  row?: string
  label: string
  /** Of the key that it is for. */
  name?: string
  icon: ReactNode
  disabled: boolean
  onClick: () => void
}

const RowButton = ({
  action,
  row = 'api-key-display-row',
  label,
  name,
  icon,
  disabled,
  onClick,
}: RowButtonProps) => (
  <IconButton
    data-ui={`settings.${row}.action.${action}`}
    label={label}
    aria-label={name ? labelled(label, name) : label}
    disabled={disabled}
    onClick={onClick}
  >
    {icon}
  </IconButton>
)

interface ApiKeyDraftRowProps {
  draft: ApiKeyDraft
  saving: boolean
  invalid?: boolean
  /** The service may do without. */
  isOptional?: boolean
  autoFocus?: boolean
  onChange: (draft: ApiKeyDraft) => void
  onSave: () => void
  /** Absent where there is nothing to go back to. */
  onCancel: (() => void) | undefined
}

function ApiKeyDraftRow({
  draft,
  saving,
  invalid,
  isOptional = false,
  autoFocus = true,
  onChange,
  onSave,
  onCancel,
}: ApiKeyDraftRowProps) {
  const { t } = useTranslation()
  const keyLabel = t('settings.provider.api.key.new_key.placeholder')
  const nameLabel = t('settings.provider.api_key.label_placeholder')
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') onSave()
    else if (event.key === 'Escape' && onCancel) onCancel()
    else return
    event.preventDefault()
  }
  return (
    <div
      data-ui="settings.api-key-draft-row"
      className="flex items-center gap-2"
      onBlur={({ currentTarget, relatedTarget }) => {
        // Who goes on elsewhere has finished with the key.
        if (!currentTarget.contains(relatedTarget) && draft.key.trim()) onSave()
      }}
    >
      <Input
        value={draft.key}
        placeholder={isOptional ? withNote(keyLabel, t('settings.provider.api_key.optional')) : keyLabel}
        aria-label={keyLabel}
        aria-invalid={invalid || undefined}
        disabled={saving}
        spellCheck={false}
        autoComplete="off"
        autoFocus={autoFocus}
        className="h-8 min-w-0 flex-2 font-mono text-sm"
        onChange={(event) => onChange({ ...draft, key: event.target.value })}
        onKeyDown={onKeyDown}
      />
      <Input
        value={draft.label}
        placeholder={nameLabel}
        aria-label={nameLabel}
        disabled={saving}
        className="h-8 min-w-0 flex-1 text-sm"
        onChange={(event) => onChange({ ...draft, label: event.target.value })}
        onKeyDown={onKeyDown}
      />
      <RowButton
        row="api-key-draft-row"
        action="save"
        label={t('common.save')}
        icon={<CheckIcon aria-hidden />}
        disabled={saving}
        onClick={onSave}
      />
      {onCancel && (
        <RowButton
          row="api-key-draft-row"
          action="cancel"
          label={t('common.cancel')}
          icon={<XIcon aria-hidden />}
          disabled={saving}
          onClick={onCancel}
        />
      )}
    </div>
  )
}
