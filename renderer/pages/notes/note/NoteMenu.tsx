import {
  CopyIcon,
  FileTextIcon,
  ImageDownIcon,
  ImageIcon,
  PrinterIcon,
  SettingsIcon,
  TypeIcon,
} from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { type CommandMenuExtraItem, MoreMenu, useCommandHandler, useResolvedCommand } from '@renderer/command'
import { copyBy } from '@renderer/components/kit'
import { copyMarkdown } from '@renderer/components/message/markdown/copyMarkdown'
import { drawDiagramsOf, saveDocument } from '@renderer/conversation/export'
import { usePreference } from '@renderer/hooks/usePreference'
import { ipcApi } from '@renderer/services/ipcApi'
import { telling } from '@renderer/services/tellFailure'
import { openSettingsTab } from '@renderer/shell/navigation/openSettingsTab'

import { exportNote } from '../exportNote'
import { exportNoteAsImage } from '../exportNoteImage'
import { readNote } from '../noteFiles'
import { toReadableText } from '../toReadableText'
import { type NotesSettings, useNotesSettings } from '../useNotesSettings'
import { useNoteExports } from './useNoteExports'

interface NoteMenuProps {
  path: string
  name: string
}

/** What can be done with the open note, and how notes look. */
export function NoteMenu({ path, name }: NoteMenuProps) {
  const { t } = useTranslation()
  const { settings, updateSettings } = useNotesSettings()
  const [checksSpelling, setChecksSpelling] = usePreference('app.spell_check.enabled')
  const { getExportItems } = useNoteExports()
  const shortcut = useResolvedCommand('notes.print')?.shortcutLabel

  const copy = () =>
    copyBy(async () => {
      const text = await readNote(path)
      await copyMarkdown(text, toReadableText(text))
    })
  const node = { name, externalPath: path }
  const getPrintable = async () => ({
    title: name,
    markdown: toReadableText(await readNote(path)),
    sourcePath: path,
  })
  const print = telling(async () => {
    const printable = await getPrintable()
    const drawings = await drawDiagramsOf(printable.markdown, 'svg')
    await ipcApi.request('export.print.markdown', { ...printable, drawings })
  }, 'chat.topics.export.failed')
  useCommandHandler('notes.print', print)

  const item = (
    id: string,
    labelKey: string,
    onSelect: () => unknown,
    more: Partial<Extract<CommandMenuExtraItem, { type: 'item' }>> = {},
  ): CommandMenuExtraItem => ({
    type: 'item',
    id: `notes.${id}`,
    label: t(labelKey),
    onSelect: () => void onSelect(),
    ...more,
  })
  const choice = (id: string, labelKey: string, checked: boolean, values: Partial<NotesSettings>) =>
    item(id, `notes.settings.display.${labelKey}`, () => updateSettings(values), { checked })
  const { isFullWidth, showTableOfContents, fontFamily, fontSize } = settings

  const getItems = (): CommandMenuExtraItem[] => [
    item('copy-content', 'notes.copyContent', copy, { icon: <CopyIcon aria-hidden /> }),
    item('export-to-word', 'notes.exportToWord', () => exportNote({ node, platform: 'docx' }), {
      icon: <FileTextIcon aria-hidden />,
    }),
    item(
      'export-to-pdf',
      'notes.exportToPDF',
      telling(
        async () => saveDocument('export.pdf.from_markdown', await getPrintable()),
        'chat.topics.export.failed',
      ),
      { icon: <FileTextIcon aria-hidden /> },
    ),
    item('print', 'notes.print', print, { icon: <PrinterIcon aria-hidden />, shortcutLabel: shortcut }),
    item('copy-image', 'chat.topics.copy.image', () => exportNoteAsImage(name, 'copy'), {
      icon: <ImageIcon aria-hidden />,
    }),
    item('export-image', 'chat.topics.export.image', () => exportNoteAsImage(name, 'export'), {
      icon: <ImageDownIcon aria-hidden />,
    }),
    ...getExportItems(node, 'docx'),
    { type: 'separator' },
    choice('fullwidth', 'compress_content', !isFullWidth, { isFullWidth: !isFullWidth }),
    choice('table-of-contents', 'show_table_of_contents', showTableOfContents, {
      showTableOfContents: !showTableOfContents,
    }),
    item(
      'spell-check',
      'notes.spell_check',
      telling(() => setChecksSpelling(!checksSpelling), 'notes.settings.save_failed'),
      { checked: checksSpelling },
    ),
    { type: 'separator' },
    {
      type: 'submenu',
      id: 'notes.font',
      label: t('notes.settings.display.font_title'),
      icon: <TypeIcon aria-hidden />,
      children: [
        choice('default-font', 'default_font', fontFamily === 'default', { fontFamily: 'default' }),
        choice('serif-font', 'serif_font', fontFamily === 'serif', { fontFamily: 'serif' }),
        { type: 'separator' },
        choice('font-size-small', 'font_size_small', fontSize === 14, { fontSize: 14 }),
        choice('font-size-medium', 'font_size_medium', fontSize === 16, { fontSize: 16 }),
        choice('font-size-large', 'font_size_large', fontSize === 20, { fontSize: 20 }),
      ],
    },
    { type: 'separator' },
    item('more-settings', 'settings.moresetting.label', () => openSettingsTab('/settings/notes'), {
      icon: <SettingsIcon aria-hidden />,
    }),
  ]
  return <MoreMenu name={name} getItems={getItems} />
}
