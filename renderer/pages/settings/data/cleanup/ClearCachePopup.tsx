import type { CleanupGroup, SizeSnapshot } from '@shared/ipc/cleanup'
import { useEffect, useId, useState } from 'react'
import { getI18n, useTranslation } from 'react-i18next'

import {
  Alert,
  Checkbox,
  createPopup,
  FormDialog,
  popup,
  type PopupComponentProps,
  Spinner,
} from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'

import { addSizes, describeSize, inspectCleanupGroup } from './cleanupGroups'

interface ClearCacheProps extends PopupComponentProps<void> {
  groups: readonly CleanupGroup[]
  /** True when everything chosen is gone. */
  onClear: (groups: CleanupGroup[]) => Promise<boolean>
}

/** What takes space and how much; the person chooses what goes. */
function ClearCachePopupContainer({ groups, onClear, open, resolve }: ClearCacheProps) {
  const { t } = useTranslation()
  const sizes = useSizes(groups)
  const [ticked, setTicked] = useState<ReadonlySet<CleanupGroup>>(new Set(['normal_cache']))
  const [isCleaning, setIsCleaning] = useState(false)

  const toggleGroup = async (group: CleanupGroup, isTicked: boolean) => {
    if (isCleaning) return
    if (group === 'legacy_v1' && isTicked && !(await confirmLegacyCleanup())) return
    setTicked((before) => {
      const others = [...before].filter((other) => other !== group)
      return new Set(isTicked ? [...others, group] : others)
    })
  }
  const clear = async () => {
    setIsCleaning(true)
    await onClear([...ticked])
    resolve()
  }

  const chosen = [...ticked].map((group) => sizes[group])
  const known = chosen.filter((size) => size !== undefined)
  return (
    <FormDialog
      open={open}
      data-ui="settings.clear-cache-popup"
      title={t('settings.data.clear_cache.title')}
      description={t('settings.data.clear_cache.help')}
      note={
        <span className="mr-auto text-sm text-muted-foreground">
          {labelled(
            t('settings.data.clear_cache.total'),
            known.length < chosen.length
              ? t('settings.data.clear_cache.calculating')
              : describeSize(addSizes(known)),
          )}
        </span>
      }
      submitLabel={t('settings.data.clear_cache.clear')}
      cancelLabel={null}
      canSubmit={ticked.size > 0}
      isBusy={isCleaning}
      onSubmit={clear}
      onClose={resolve}
    >
      <div className="flex flex-col divide-y rounded-lg border">
        {groups.map((group) => (
          <GroupRow
            key={group}
            group={group}
            size={sizes[group]}
            isTicked={ticked.has(group)}
            isDisabled={isCleaning}
            onToggle={(isTicked) => void toggleGroup(group, isTicked)}
          />
        ))}
      </div>
    </FormDialog>
  )
}

export const ClearCachePopup = createPopup(ClearCachePopupContainer)

/** The one group that nothing brings back. */
function confirmLegacyCleanup(): Promise<boolean> {
  const { t } = getI18n()
  return popup.confirm({
    title: t('settings.data.clear_cache.legacy_warning.title'),
    content: (
      <Alert
        type="error"
        showIcon
        message={t('settings.data.clear_cache.legacy_warning.message')}
        description={t('settings.data.clear_cache.legacy_warning.description')}
      />
    ),
    icon: null,
    okText: t('settings.data.clear_cache.legacy_warning.confirm'),
    okButtonProps: { danger: true },
    cancelText: t('common.cancel'),
    closable: false,
    maskClosable: false,
  })
}

interface GroupRowProps {
  group: CleanupGroup
  /** Absent while it is measured. */
  size: SizeSnapshot | undefined
  isTicked: boolean
  isDisabled: boolean
  onToggle: (isTicked: boolean) => void
}

function GroupRow({ group, size, isTicked, isDisabled, onToggle }: GroupRowProps) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <div className="flex items-center gap-3 px-3 py-2.5 text-sm">
      <Checkbox
        id={id}
        size="sm"
        checked={isTicked}
        disabled={isDisabled}
        onCheckedChange={(checked) => onToggle(checked === true)}
      />
      <label htmlFor={id} className="min-w-0 grow">
        {t(`settings.data.clear_cache.groups.${group}`)}
        {group === 'site_data' && (
          <span className="block text-xs text-muted-foreground">
            {t('settings.data.clear_cache.groups.site_data_help')}
          </span>
        )}
      </label>
      <span className="flex shrink-0 items-center gap-1.5 text-muted-foreground">
        {size ? (
          describeSize(size)
        ) : (
          <>
            <Spinner aria-hidden /> {t('settings.data.clear_cache.calculating')}
          </>
        )}
      </span>
    </div>
  )
}

function useSizes(groups: readonly CleanupGroup[]): Partial<Record<CleanupGroup, SizeSnapshot>> {
  const [sizes, setSizes] = useState<Partial<Record<CleanupGroup, SizeSnapshot>>>({})
  useEffect(() => {
    const closing = new AbortController()
    for (const group of groups) {
      inspectCleanupGroup(group, closing.signal).then(
        (size) => setSizes((others) => ({ ...others, [group]: size })),
        () => {}, // It was closed meanwhile.
      )
    }
    return () => closing.abort()
  }, [groups])
  return sizes
}
