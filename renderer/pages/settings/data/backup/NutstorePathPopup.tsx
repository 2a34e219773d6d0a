import { FolderIcon } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  createPopup,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Input,
  popup,
  type PopupComponentProps,
} from '@renderer/components/kit'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { compareNames } from '@renderer/i18n/formats'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

/** Goes through the folders of the service; answers the one that backups shall go to. */
function NutstorePathSelector({ open, resolve }: PopupComponentProps<string | undefined>) {
  const { t } = useTranslation()
  /** How the person came here; the last one is shown. */
  const [visited, setVisited] = useState(['/'])
  const [isNaming, setIsNaming] = useState(false)
  const current = visited.at(-1)!
  const { folders, isLoading } = useFolders(current)
  const enter = (path: string) => setVisited([...visited, path])

  const createFolder = async (name: string) => {
    const path = `${current === '/' ? '' : current}/${name}`
    try {
      await ipcApi.request('backup.create_nutstore_folder', { folder: path })
      setIsNaming(false)
      enter(path)
    } catch (error) {
      tellFailure(error, undefined, 'Error creating a folder:')
    }
  }

  return (
    <Dialog open={open} onOpenChange={(next) => !next && resolve(undefined)}>
      <DialogContent data-ui="ui.nutstore-path-selector" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t('settings.data.nutstore.pathSelector.title')}</DialogTitle>
        </DialogHeader>
        <div aria-busy={isLoading} className="flex h-75 flex-col overflow-y-auto rounded-lg border p-1">
          {isNaming && <NewFolder onCreate={createFolder} onCancel={() => setIsNaming(false)} />}
          {folders.map(({ path, name }) => (
            <button
              key={path}
              type="button"
              data-ui="ui.folder"
              className="flex h-8 shrink-0 items-center gap-2 rounded-md px-2 text-sm hover:bg-accent"
              onClick={() => enter(path)}
            >
              <FolderIcon size={16} aria-hidden className="shrink-0 text-icon" />
              <span className="truncate">{name}</span>
            </button>
          ))}
        </div>
        <p className="text-sm break-all text-muted-foreground">
          {t('settings.data.nutstore.pathSelector.currentPath', { path: current })}
        </p>
        <DialogFooter>
          <span className="mr-auto flex gap-2">
            <Button
              variant="outline"
              disabled={visited.length === 1}
              onClick={() => setVisited(visited.slice(0, -1))}
            >
              {t('settings.data.nutstore.pathSelector.return')}
            </Button>
            <Button variant="outline" disabled={isNaming} onClick={() => setIsNaming(true)}>
              {t('settings.data.nutstore.new_folder.button.label')}
            </Button>
          </span>
          <Button variant="outline" onClick={() => resolve(undefined)}>
            {t('common.cancel')}
          </Button>
          <Button onClick={() => resolve(current)}>{t('common.confirm')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

export const NutstorePathPopup = createPopup(NutstorePathSelector)

interface NewFolderProps {
  onCreate: (name: string) => Promise<void>
  onCancel: () => void
}

function NewFolder({ onCreate, onCancel }: NewFolderProps) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  const [isCreating, setIsCreating] = useState(false)
  const isUsable = name.trim() !== '' && !name.includes('/') && !/^\.+$/.test(name.trim())
  const create = async () => {
    setIsCreating(true)
    await onCreate(name.trim())
    setIsCreating(false)
  }
  return (
    <form
      data-ui="ui.new-folder"
      className="flex items-center gap-2 px-2 py-1"
      onSubmit={(event) => {
        event.preventDefault()
        if (isUsable) void create()
      }}
    >
      <FolderIcon size={16} aria-hidden className="shrink-0 text-icon" />
      <Input
        autoFocus
        value={name}
        spellCheck={false}
        aria-label={t('settings.data.nutstore.new_folder.button.label')}
        className="h-8 text-sm"
        onChange={(event) => setName(event.target.value)}
      />
      <Button type="submit" size="sm" disabled={!isUsable} loading={isCreating}>
        {t('settings.data.nutstore.new_folder.button.confirm')}
      </Button>
      <Button type="button" variant="outline" size="sm" onClick={onCancel}>
        {t('settings.data.nutstore.new_folder.button.cancel')}
      </Button>
    </form>
  )
}

/** Those before stay until the next ones are there, and also when these can't be read. */
function useFolders(path: string) {
  const { t } = useTranslation()
  const {
    data: entries,
    error,
    isRefreshing: isLoading,
  } = useIpcQuery('backup.list_nutstore_folder', { folder: path }, { keepsLast: true })
  useEffect(() => {
    if (!error) return
    void popup.error({
      title: t('settings.data.nutstore.pathSelector.fetchError'),
      content: formatErrorMessage(error),
    })
  }, [error, t])
  const folders = useMemo(
    () =>
      (entries ?? [])
        .filter(({ type }) => type === 'directory')
        .map(({ filename, basename }) => ({ path: filename, name: basename }))
        .toSorted((a, b) => compareNames(a.name, b.name)),
    [entries],
  )
  return { folders, isLoading }
}
