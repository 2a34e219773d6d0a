import { useTranslation } from 'react-i18next'

import { EmptyState } from '@renderer/components/kit'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { PageFrame } from '@renderer/shell/page/PageFrame'

import { NotesSidebar } from './list/NotesSidebar'
import { NotePane } from './note/NotePane'
import { useNoteAddress } from './useNoteAddress'
import { NotesPageProvider, useNotesActions, useNotesPage } from './useNotesPage'
import { useShowWorkspace } from './useShowWorkspace'

/** The user's notes: Markdown files in a folder of their own. */
export const NotesPage = () => (
  <NotesPageProvider>
    <NotesPageContent />
  </NotesPageProvider>
)

function NotesPageContent() {
  const { openNote, isLoading } = useNotesPage()
  const { showWorkspace } = useShowWorkspace()
  useNoteAddress()
  return (
    <PageFrame list={<NotesSidebar isHidden={!showWorkspace} />} className="flex flex-col">
      <div id="notes-page" data-ui="notes.page" className="flex min-h-0 flex-1 flex-col">
        {openNote ? <NotePane key={keyOf(openNote)} session={openNote} /> : !isLoading && <NoNote />}
      </div>
    </PageFrame>
  )
}

function NoNote() {
  const { t } = useTranslation()
  const { nodes } = useNotesPage()
  const { create } = useNotesActions()
  useTabSelfVisuals({ titleKey: 'title.notes', appId: 'notes' })
  return (
    <EmptyState
      illustration="book"
      title={t(nodes.length === 0 ? 'notes.empty' : 'notes.none_open')}
      description={t(nodes.length === 0 ? 'notes.empty_description' : 'notes.none_open_description')}
      actionLabel={t('notes.new_note')}
      onAction={() => create('file')}
    />
  )
}

/** Another note is another editor; a renamed one stays the same. */
const keys = new WeakMap<object, number>()
let lastKey = 0
function keyOf(session: object): number {
  const key = keys.get(session) ?? (lastKey += 1)
  keys.set(session, key)
  return key
}
