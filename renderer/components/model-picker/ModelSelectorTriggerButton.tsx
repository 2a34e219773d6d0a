import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { ChevronDownIcon } from 'lucide-react'
import { useId } from 'react'

import { Button, type ButtonProps, cn, ModelAvatar } from '@renderer/components/kit'
import { getProviderDisplayName } from '@renderer/hooks/providers'

interface ModelSelectorTriggerButtonProps extends ButtonProps {
  model?: Model | undefined
  providers: readonly Provider[]
  placeholder: string
  compact?: boolean
}

/** The field of a form that says which model is chosen. */
export function ModelSelectorTriggerButton({
  model,
  providers,
  placeholder,
  compact = false,
  className,
  'aria-describedby': help,
  ...rest
}: ModelSelectorTriggerButtonProps) {
  const valueId = useId()
  const provider = providers.find(({ id }) => id === model?.providerId)
  return (
    <Button
      variant="outline"
      size={compact ? 'lg' : 'default'}
      {...rest}
      // The label of the field takes the place of what stands in a button.
      aria-describedby={help ? `${valueId} ${help}` : valueId}
      className={cn(
        'justify-start gap-2 bg-choice px-2.5 font-normal hover:bg-choice',
        compact ? 'h-9' : 'h-8',
        className,
      )}
    >
      {model && <ModelAvatar model={model} size={20} />}
      <span
        id={valueId}
        title={model?.name}
        className={cn('truncate text-left', !provider && 'flex-1', !model && 'text-muted-foreground')}
      >
        {model?.name ?? placeholder}
      </span>
      {provider && (
        // It has what the name leaves.
        <span
          title={getProviderDisplayName(provider)}
          className="min-w-0 flex-1 truncate text-right text-muted-foreground"
        >
          {getProviderDisplayName(provider)}
        </span>
      )}
      <ChevronDownIcon aria-hidden className="opacity-50" />
    </Button>
  )
}
