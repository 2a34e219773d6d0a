import { canManageProvider, type Provider } from '@shared/data/provider'
import { CopyPlusIcon, NotebookPenIcon, PencilIcon, Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import type { CommandMenuExtraItem } from '@renderer/command'

import { ModelNotesPopup } from './ModelNotesPopup'

export interface ProviderActions {
  select: (providerId: string) => void
  edit: (provider: Provider) => void
  duplicate: (provider: Provider) => void
  remove: (provider: Provider) => void
}

/** Answers what can be done with a service. */
export function useProviderMenu(
  actions: ProviderActions,
  /** Services to which the user has several accounts. */
  grouped: ReadonlySet<string>,
): (provider: Provider) => CommandMenuExtraItem[] {
  const { t } = useTranslation()
  return (provider) => {
    const { presetProviderId } = provider
    const canManage = canManageProvider(provider)
    const items: (CommandMenuExtraItem | false)[] = [
      canManage && {
        type: 'item',
        id: 'edit',
        label: t('common.edit'),
        icon: <PencilIcon aria-hidden />,
        onSelect: () => actions.edit(provider),
      },
      presetProviderId !== undefined &&
        !grouped.has(presetProviderId) && {
          type: 'item',
          id: 'duplicate',
          label: t('settings.provider.duplicate.menu_label'),
          icon: <CopyPlusIcon aria-hidden />,
          onSelect: () => actions.duplicate(provider),
        },
      {
        type: 'item',
        id: 'notes',
        label: t('settings.provider.notes.title'),
        icon: <NotebookPenIcon aria-hidden />,
        onSelect: () => void ModelNotesPopup.show({ providerId: provider.id }),
      },
      canManage && {
        type: 'item',
        id: 'delete',
        label: t('common.delete'),
        icon: <Trash2Icon aria-hidden />,
        destructive: true,
        onSelect: () => actions.remove(provider),
      },
    ]
    return items.filter((item) => item !== false)
  }
}
