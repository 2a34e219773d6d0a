import { MessageSquareTextIcon, SettingsIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { useQuery } from '@renderer/hooks/dataApi'

import { createPastedContent } from '../clipboard/paste'
import type { ComposerTool } from '../panel/items'
import { PromptsPopup } from './PromptsPopup'

/** Texts that the user keeps, with blanks to fill in. */
export function usePromptsTool(): ComposerTool {
  const { t } = useTranslation()
  const { data: prompts } = useQuery('/prompts')
  return useMemo(
    () => ({
      id: 'prompts',
      label: t('chat.input.prompts'),
      searchAliases: ['prompts', 'phrases'],
      icon: <MessageSquareTextIcon aria-hidden />,
      items: [
        ...(prompts ?? []).map(
          ({ id, title, content }) =>
            ({
              id: `prompt:${id}`,
              label: title,
              description: content.slice(0, 200),
              run: ({ editor }) =>
                editor.insertTemplate(createPastedContent(content.slice(0, editor.getRoom()))),
            }) satisfies ComposerTool,
        ),
        {
          id: 'prompts:manage',
          label: t('settings.prompts.title'),
          icon: <SettingsIcon aria-hidden />,
          isFixedToBottom: true,
          run: ({ editor }) => void PromptsPopup.show().then(editor.focus),
        },
      ],
    }),
    [prompts, t],
  )
}
