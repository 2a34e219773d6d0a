import { CodeXmlIcon, EyeIcon, PencilLineIcon } from 'lucide-react'
import { Fragment, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { IconButton, SidebarCollapseIcon, SidebarExpandIcon } from '@renderer/components/kit'
import { type FileEditSession, useFileEditState, useHasUnsavedText } from '@renderer/hooks/fileEdit'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { useKeepTabAwake } from '@renderer/shell/tabs/useKeepTabAwake'

import { useNotesActions, useNotesPage } from '../useNotesPage'
import { useNotesSettings } from '../useNotesSettings'
import { pathOf } from '../useOpenNote'
import { useShowWorkspace } from '../useShowWorkspace'
import { BreadcrumbItem, BreadcrumbList, BreadcrumbSeparator } from './Breadcrumbs'
import type { NoteMode } from './NoteEditor'
import { NoteMenu } from './NoteMenu'

interface NoteHeaderProps {
  session: FileEditSession
  /** Absent until there is a text to edit. */
  mode: NoteMode | undefined
  /** After a press of the mouse the text has the keyboard, to write on. */
  onModeChange: (mode: NoteMode, hasKeyboard: boolean) => void
}

/** Where the note is, its name, and what can be done with it. */
export function NoteHeader({ session, mode, onModeChange }: NoteHeaderProps) {
  const { t } = useTranslation()
  const { folder } = useNotesPage()
  const { revealFolder } = useNotesActions()
  const { settings } = useNotesSettings()
  const { showWorkspace, toggleShowWorkspace } = useShowWorkspace()
  const path = useFileEditState(session, () => pathOf(session)).replaceAll('\\', '/')
  const hasUnsavedText = useHasUnsavedText(session)
  const segments = path.slice((folder?.length ?? 0) + 1).split('/')
  const name = segments.pop()!.replace(/\.md$/i, '')
  const place = (index: number) => [folder, ...segments.slice(0, index + 1)].join('/')
  useTabSelfVisuals({
    title: name,
    isUnsaved: settings.showTabStatus && hasUnsavedText,
    appId: 'notes',
  })
  useKeepTabAwake(hasUnsavedText)

  const SidebarIcon = showWorkspace ? SidebarCollapseIcon : SidebarExpandIcon
  const sidebarLabel = t(showWorkspace ? 'notes.hide_list' : 'notes.show_list')
  return (
    <header className="flex h-(--navbar-height) shrink-0 items-center gap-2 pr-3 pl-3">
      <IconButton label={sidebarLabel} onClick={toggleShowWorkspace}>
        <SidebarIcon aria-hidden />
      </IconButton>
      <BreadcrumbList className="flex-1">
        {segments.map((title, index) => (
          <Fragment key={place(index)}>
            <BreadcrumbItem className="shrink-0">
              <button
                type="button"
                title={title}
                className="max-w-37.5 truncate rounded-sm text-muted-foreground hover:text-foreground"
                onClick={() => revealFolder(place(index))}
              >
                {title}
              </button>
            </BreadcrumbItem>
            <BreadcrumbSeparator />
          </Fragment>
        ))}
        <BreadcrumbItem className="flex-1">
          <TitleField key={path} path={path} name={name} />
        </BreadcrumbItem>
      </BreadcrumbList>
      {mode && <ModeButtons mode={mode} onModeChange={onModeChange} />}
      <NoteMenu path={path} name={name} />
    </header>
  )
}

interface ModeButtonsProps extends Pick<NoteHeaderProps, 'onModeChange'> {
  mode: NoteMode
}

function ModeButtons({ mode, onModeChange }: ModeButtonsProps) {
  const { t } = useTranslation()
  const { settings } = useNotesSettings()
  return (
    <>
      <ModeButton
        label={t(mode === 'read' ? 'notes.mode.edit' : 'notes.mode.read')}
        onClick={({ detail }) =>
          onModeChange(mode === 'read' ? settings.defaultEditMode : 'read', detail > 0)
        }
      >
        {mode === 'read' ? <PencilLineIcon aria-hidden /> : <EyeIcon aria-hidden />}
      </ModeButton>
      <ModeButton
        label={t('notes.mode.source')}
        isOn={mode === 'source'}
        onClick={({ detail }) => onModeChange(mode === 'source' ? 'rich' : 'source', detail > 0)}
      >
        <CodeXmlIcon aria-hidden />
      </ModeButton>
    </>
  )
}

interface ModeButtonProps {
  label: string
  isOn?: boolean
  onClick: React.MouseEventHandler
  children: React.ReactNode
}

const ModeButton = ({ label, isOn, onClick, children }: ModeButtonProps) => (
  <IconButton label={label} aria-pressed={isOn} className="aria-pressed:bg-selected" onClick={onClick}>
    {children}
  </IconButton>
)

/** The name of the file: stored when the field is left or with Enter; Escape takes it back. */
function TitleField({ path, name }: { path: string; name: string }) {
  const { t } = useTranslation()
  const { rename, writeText } = useNotesActions()
  const [draft, setDraft] = useState<string>()
  const commit = async () => {
    const wished = draft?.trim()
    if (wished && wished !== name) await rename(path, wished)
    setDraft(undefined)
  }
  return (
    <input
      aria-label={t('notes.title')}
      dir="auto"
      value={draft ?? name}
      className="w-full min-w-0 truncate bg-transparent font-medium outline-none"
      onChange={({ target }) => setDraft(target.value)}
      onBlur={() => void commit()}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Enter') {
          event.preventDefault() // The text, which has the keyboard next, would begin a new line.
          event.currentTarget.blur()
          writeText(path)
        }
        if (event.key === 'Escape') setDraft(undefined)
      }}
    />
  )
}
