import { createFilePathHandle } from '@shared/data/file'
import { NotebookTextIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { usePreference } from '@renderer/hooks/usePreference'
import { ipcApi } from '@renderer/services/ipcApi'

import { attachFiles } from '../attachments/attachFiles'
import type { ComposerEditor } from '../editor/ComposerEditor'
import type { ComposerTool } from '../panel/items'

const MOST_NOTES = 50
const NOTE = /\.md$/i

/** The user's notes, to be attached like any file. */
export function useNotesTool(): ComposerTool {
  const { t } = useTranslation()
  const [ownFolder] = usePreference('feature.notes.path')
  return useMemo(() => {
    const attach = async (editor: ComposerEditor, path: string) => {
      const file = await window.api.file.get(path)
      if (file) attachFiles(editor, [file], ['.md'])
    }
    return {
      id: 'notes',
      label: t('chat.input.notes'),
      searchAliases: ['notes'],
      icon: <NotebookTextIcon aria-hidden />,
      async search(query) {
        const folder = ownFolder || (await ipcApi.request('app.get_info')).notesPath
        // It comes with the first note.
        const stored = await ipcApi.request('file.get_metadata', createFilePathHandle(folder))
        if (stored?.kind !== 'directory') return []
        const paths = await window.api.file.listDirectory(folder, {
          recursive: true,
          maxDepth: 0,
          includeDirectories: false,
          respectGitignore: false,
          maxEntries: MOST_NOTES,
          ...(query ? { searchPattern: query, fuzzy: true } : {}),
        })
        return paths
          .filter((path) => NOTE.test(path))
          .map((path) => {
            const segments = path.slice(folder.length).split(/[\\/]/).filter(Boolean)
            return {
              id: `note:${path}`,
              label: segments.at(-1)!.replace(NOTE, ''),
              description: segments.slice(0, -1).join(' / '),
              icon: <NotebookTextIcon aria-hidden />,
              run: ({ editor }) => void attach(editor, path),
            } satisfies ComposerTool
          })
      },
    }
  }, [ownFolder, t])
}
