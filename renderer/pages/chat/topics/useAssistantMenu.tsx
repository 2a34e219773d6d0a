import type { Assistant } from '@shared/data/assistant'
import { PencilIcon, PinIcon, PinOffIcon, ShapesIcon, TagsIcon, Trash2Icon } from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'

import {
  buildResolvedIconTypeActions,
  createAction,
  type ResolvedAction,
} from '@renderer/components/action-menus'
import { openResourceEditDialog } from '@renderer/components/assistants/dialogs'
import { popup, toast } from '@renderer/components/kit'
import { useAssistantMutations } from '@renderer/hooks/assistants'
import { usePins } from '@renderer/hooks/pins'
import { useTopicMutations } from '@renderer/hooks/topics'
import { usePreference } from '@renderer/hooks/usePreference'
import { tellFailure } from '@renderer/services/tellFailure'

const ICON_TYPE = 'iconType'

interface AssistantMenuOptions {
  /** All its topics were deleted. */
  onCleared: (assistantId: string) => unknown
}

/** What can be done with an assistant, from the lists in which it stands. */
export function useAssistantMenu({ onCleared }: AssistantMenuOptions) {
  const { t } = useTranslation()
  const { deleteAssistant } = useAssistantMutations()
  const { deleteTopicsByAssistantId } = useTopicMutations()
  const { pinnedIds, togglePinSoon } = usePins('assistant')
  const [iconType, setIconType] = usePreference('ui.assistant_icon_type')
  const [isByTag, setIsByTag] = usePreference('ui.topic_list.group_by_tag')
  const isDeleting = useRef(false)

  const ask = (title: string, content: string) => popup.confirmDeletion({ title, content })

  const clear = async ({ id }: Assistant) => {
    if (!(await ask(t('assistants.clear.title'), t('assistants.clear.content')))) return
    try {
      const { deletedCount: count } = await deleteTopicsByAssistantId(id)
      await onCleared(id)
      toast.success(t('chat.topics.manage.delete.success', { count }))
    } catch (error) {
      tellFailure(error, 'chat.topics.manage.delete.error', 'Failed to delete assistant topics')
    }
  }
  const remove = async ({ id, name }: Assistant) => {
    if (!(await ask(t('common.delete_question', { name }), t('assistants.delete.content')))) return
    try {
      await deleteAssistant(id)
    } catch (error) {
      tellFailure(error, 'common.delete_failed')
    }
  }
  /** One deletion at a time. */
  const alone = async (work: () => Promise<void>) => {
    if (isDeleting.current) return
    isDeleting.current = true
    await work().finally(() => (isDeleting.current = false))
  }
  const tell = (error: unknown) => tellFailure(error, 'chat.message.actions.failed')

  return {
    iconType,
    getActions(assistant: Assistant): ResolvedAction[] {
      const isPinned = pinnedIds.includes(assistant.id)
      const Pin = isPinned ? PinOffIcon : PinIcon
      return [
        createAction({
          id: 'edit',
          label: t('assistants.edit.title'),
          icon: <PencilIcon aria-hidden />,
          run: () => openResourceEditDialog({ kind: 'assistant', id: assistant.id }),
        }),
        createAction({
          id: 'togglePin',
          label: isPinned ? t('assistants.unpin.title') : t('assistants.pin.title'),
          icon: <Pin aria-hidden />,
          run: () => togglePinSoon(assistant.id).catch(tell),
        }),
        createAction({
          id: ICON_TYPE,
          label: t('assistants.icon.type'),
          icon: <ShapesIcon aria-hidden />,
          group: 'look',
          children: buildResolvedIconTypeActions(ICON_TYPE, iconType, t, (type) =>
            setIconType(type).catch(tell),
          ),
        }),
        createAction({
          id: 'toggleGrouping',
          label: isByTag ? t('assistants.groups.ungroup') : t('assistants.groups.group_by'),
          icon: <TagsIcon aria-hidden />,
          group: 'look',
          run: () => setIsByTag(!isByTag).catch(tell),
        }),
        createAction({
          id: 'clear',
          label: t('assistants.clear.menu_title'),
          icon: <Trash2Icon aria-hidden />,
          danger: true,
          group: 'danger',
          run: () => alone(() => clear(assistant)),
        }),
        createAction({
          id: 'remove',
          label: t('assistants.delete.title'),
          icon: <Trash2Icon aria-hidden />,
          danger: true,
          group: 'danger',
          run: () => alone(() => remove(assistant)),
        }),
      ]
    },
  }
}
