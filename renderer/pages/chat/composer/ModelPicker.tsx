import { PlusIcon } from 'lucide-react'
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler, useCommandRuntime } from '@renderer/command'
import { Combobox, ModelAvatar, toast } from '@renderer/components/kit'
import { useAssistant } from '@renderer/hooks/assistants'
import { useDefaultModel } from '@renderer/hooks/models'
import { getProviderDisplayName } from '@renderer/hooks/providers'
import type { RendererTopic } from '@renderer/hooks/topics'
import { formatErrorMessage } from '@renderer/services/errors'

import { useChatModels } from '../useChatModels'

const MORE = 'more'

interface ModelPickerProps {
  topic: RendererTopic
  onClose: () => void
}

/** Who answers in this topic. New ones begin with the model that was chosen last. Draws nothing while the user types. */
export const ModelPicker = memo(function ModelPicker({ topic, onClose }: ModelPickerProps) {
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const { models, providers } = useChatModels()
  const { model, isModelMissing, setModel } = useAssistant(topic.assistantId)
  const { setDefaultModel } = useDefaultModel({ enabled: false })
  const [isOpen, setIsOpen] = useState(false)
  useCommandHandler('chat.model.select', () => setIsOpen(true))

  const choose = async (id: string) => {
    if (id === MORE) return commands.execute('app.settings.open')
    const chosen = models.find((candidate) => candidate.id === id)
    if (!chosen) return
    await Promise.all([setModel(chosen), setDefaultModel(chosen)])
  }

  return (
    <Combobox
      aria-label={t('common.model')}
      size="sm"
      className="w-auto max-w-72 rounded-full border-transparent bg-transparent text-sm text-muted-foreground shadow-none hover:bg-accent"
      popoverClassName="w-80"
      placeholder={isModelMissing ? t('chat.input.model_required') : ''}
      searchPlaceholder={t('models.search_placeholder')}
      emptyText={t('models.no_matches')}
      open={isOpen}
      onOpenChange={(next) => {
        setIsOpen(next)
        if (!next) onClose()
      }}
      options={[
        ...models.map((option) => ({
          value: option.id as string,
          label: option.name,
          description: getProviderDisplayName(providers.get(option.providerId)),
          icon: <ModelAvatar model={option} size={20} />,
        })),
        { value: MORE, label: t('setup.more'), icon: <PlusIcon size={20} aria-hidden /> },
      ]}
      value={model?.id}
      onChange={(id) => void choose(id).catch((error: unknown) => toast.error(formatErrorMessage(error)))}
    />
  )
})
