import { MessageSquareTextIcon, PlusIcon, SettingsIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useQuery } from '@renderer/hooks/dataApi'

import { createPastedContent } from '../clipboard/paste'
import type { ComposerTool } from '../panel/items'
import { COMPOSER_INPUT_MAX_LENGTH } from '../tokenPolicy'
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
              run({ editor }) {
                const room = editor.getRoom()
                if (content.length > room) {
                  void toast.warning(t('chat.input.paste_cut', { count: COMPOSER_INPUT_MAX_LENGTH }))
                }
                editor.insertTemplate(createPastedContent(content.slice(0, room)))
              },
            }) satisfies ComposerTool,
        ),
        ...(prompts?.length === 0
          ? [
              { id: 'prompts:empty', label: t('settings.prompts.empty'), isDisabled: true },
              {
                id: 'prompts:add',
                label: t('settings.prompts.add'),
                icon: <PlusIcon aria-hidden />,
                run: ({ editor }) => void PromptsPopup.show({ isFirst: true }).then(editor.focus),
              } satisfies ComposerTool,
            ]
          : [
              {
                id: 'prompts:manage',
                label: t('settings.prompts.manage'),
                icon: <SettingsIcon aria-hidden />,
                isFixedToBottom: true,
                run: ({ editor }) => void PromptsPopup.show({}).then(editor.focus),
              } satisfies ComposerTool,
            ]),
      ],
    }),
    [prompts, t],
  )
}
