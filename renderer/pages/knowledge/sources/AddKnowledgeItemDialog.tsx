import { getKnowledgeNoteText, type KnowledgeAddItemInput } from '@shared/data/knowledge'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { FormDialog, Input } from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { SOURCE_TYPES } from '../items/itemViews'
import { KnowledgeAddConflictDialog } from './KnowledgeAddConflictDialog'
import { type NoteFile, NoteSourceContent } from './NoteSourceContent'
import { toUrlInputs } from './sourceInputs'
import { type Addition, hasPanel, type SourceAdder } from './useAddSources'

/** What the person is asked while sources go into a base: which, whether to replace, whether to try again. */
export function AddSourceDialogs({ adder }: { adder: SourceAdder }) {
  const { addition, resolution } = adder
  if (!addition) return null
  return (
    <>
      {(hasPanel(addition.type) || addition.error) && (
        <AddKnowledgeItemDialog adder={adder} addition={addition} />
      )}
      {addition.conflicts && (
        <KnowledgeAddConflictDialog
          conflicts={addition.conflicts}
          pendingResolution={resolution}
          onResolve={(strategy) => void adder.resolve(strategy)}
          onCancel={adder.dismissConflicts}
        />
      )}
    </>
  )
}

interface AddKnowledgeItemDialogProps {
  adder: SourceAdder
  addition: Addition
}

function AddKnowledgeItemDialog({ adder, addition }: AddKnowledgeItemDialogProps) {
  const { type, inputs, conflicts, error } = addition
  const { t } = useTranslation()
  const [url, setUrl] = useState('')
  const [notes, setNotes] = useState<readonly NoteFile[]>([])
  const [isReading, setIsReading] = useState(false)
  const urlInputs = toUrlInputs(url)
  const isBusy = adder.isSubmitting || isReading
  const canSubmit = type === 'url' ? urlInputs !== undefined : type === 'note' ? notes.length > 0 : true

  const submit = async () => {
    if (type === 'url') return adder.submit(type, urlInputs!)
    if (type !== 'note') return adder.submit(type, inputs)
    setIsReading(true)
    try {
      await adder.submit(type, await Promise.all(notes.map(readNote)))
    } catch (failure) {
      tellFailure(failure)
    } finally {
      setIsReading(false)
    }
  }
  const { labelKey } = SOURCE_TYPES.find(({ value }) => value === type)!
  return (
    // It makes room for the question about conflicts, and comes back with its content when that is dismissed.
    <FormDialog
      open={!conflicts}
      data-ui="knowledge.add-knowledge-item-dialog"
      title={labelled(t('common.add'), t(labelKey))}
      note={
        type === 'note' &&
        notes.length > 0 && (
          <span className="mr-auto text-sm text-muted-foreground">
            {t('knowledge.data_source.add_dialog.footer.selected_notes', { count: notes.length })}
          </span>
        )
      }
      submitLabel={error && !hasPanel(type) ? t('common.retry') : t('common.add')}
      canSubmit={canSubmit}
      isBusy={isBusy}
      onSubmit={submit}
      onClose={adder.close}
    >
      {type === 'url' && <UrlSourceContent value={url} onValueChange={setUrl} />}
      {type === 'note' && <NoteSourceContent selected={notes} onSelectionChange={setNotes} />}
      {error && (
        <p
          role="alert"
          title={error}
          className="max-h-16 shrink-0 overflow-y-auto text-sm wrap-anywhere whitespace-pre-wrap text-destructive"
        >
          {error}
        </p>
      )}
    </FormDialog>
  )
}

async function readNote({ path }: NoteFile): Promise<KnowledgeAddItemInput> {
  const content = getKnowledgeNoteText(path, await window.api.fs.readText(path))
  return { type: 'note', data: { source: path, content } }
}

interface UrlSourceContentProps {
  value: string
  onValueChange: (value: string) => void
}

function UrlSourceContent({ value, onValueChange }: UrlSourceContentProps) {
  const { t } = useTranslation()
  return (
    <div data-ui="knowledge.url-source-content" className="flex flex-col gap-2 text-sm">
      <label htmlFor="knowledge-source-url-input">
        {t('knowledge.data_source.add_dialog.url.description')}
      </label>
      <Input
        id="knowledge-source-url-input"
        autoFocus
        spellCheck={false}
        value={value}
        placeholder={t('knowledge.data_source.add_dialog.url.placeholder')}
        onChange={({ target }) => onValueChange(target.value)}
      />
      <p className="text-xs text-muted-foreground">{t('knowledge.data_source.add_dialog.url.help')}</p>
    </div>
  )
}
