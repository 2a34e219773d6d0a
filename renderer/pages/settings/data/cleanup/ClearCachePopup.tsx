import type { CleanupGroup, SizeSnapshot } from '@shared/ipc/cleanup'
import { useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  Checkbox,
  createPopup,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  type PopupComponentProps,
  Spinner,
} from '@renderer/components/kit'

import { addSizes, describeSize, inspectCleanupGroup, OFFERED_GROUPS } from './cleanupGroups'

interface ClearCacheProps extends PopupComponentProps<void> {
  /** True when everything chosen is gone. */
  onClear: (groups: CleanupGroup[]) => Promise<boolean>
}

/** What takes space and how much; the person chooses what goes. */
function ClearCachePopupContainer({ onClear, open, resolve }: ClearCacheProps) {
  const { t } = useTranslation()
  const sizes = useSizes()
  const [ticked, setTicked] = useState<ReadonlySet<CleanupGroup>>(new Set(['normal_cache']))
  const [isCleaning, setIsCleaning] = useState(false)

  const toggleGroup = (group: CleanupGroup, isTicked: boolean) => {
    if (isCleaning) return
    const others = [...ticked].filter((other) => other !== group)
    setTicked(new Set(isTicked ? [...others, group] : others))
  }
  const clear = async () => {
    setIsCleaning(true)
    await onClear([...ticked])
    resolve()
  }

  const chosen = [...ticked].map((group) => sizes[group])
  const known = chosen.filter((size) => size !== undefined)
  return (
    <Dialog open={open} onOpenChange={(next) => !next && !isCleaning && resolve()}>
      <DialogContent data-ui="settings.clear-cache-popup" showCloseButton={!isCleaning}>
        <DialogHeader>
          <DialogTitle>{t('settings.data.clear_cache.title')}</DialogTitle>
          <DialogDescription>{t('settings.data.clear_cache.help')}</DialogDescription>
        </DialogHeader>
        <div className="flex flex-col divide-y rounded-lg border">
          {OFFERED_GROUPS.map((group) => (
            <GroupRow
              key={group}
              group={group}
              size={sizes[group]}
              isTicked={ticked.has(group)}
              isDisabled={isCleaning}
              onToggle={(isTicked) => toggleGroup(group, isTicked)}
            />
          ))}
        </div>
        <DialogFooter className="items-center">
          <span className="mr-auto text-sm text-muted-foreground">
            {t('settings.data.clear_cache.total')}:{' '}
            {known.length < chosen.length
              ? t('settings.data.clear_cache.calculating')
              : describeSize(addSizes(known))}
          </span>
          <Button disabled={ticked.size === 0} loading={isCleaning} onClick={() => void clear()}>
            {t('settings.data.clear_cache.clear')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

export const ClearCachePopup = createPopup(ClearCachePopupContainer)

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

function useSizes(): Partial<Record<CleanupGroup, SizeSnapshot>> {
  const [sizes, setSizes] = useState<Partial<Record<CleanupGroup, SizeSnapshot>>>({})
  useEffect(() => {
    const closing = new AbortController()
    for (const group of OFFERED_GROUPS) {
      inspectCleanupGroup(group, closing.signal).then(
        (size) => setSizes((others) => ({ ...others, [group]: size })),
        () => {}, // It was closed meanwhile.
      )
    }
    return () => closing.abort()
  }, [])
  return sizes
}
