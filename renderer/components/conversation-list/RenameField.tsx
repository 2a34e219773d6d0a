import { type ComponentProps, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Input } from '../kit'
import { useResourceListActions, useResourceListInternals, useResourceListRowState } from './context'

interface RenameFieldProps<Item> extends Omit<ComponentProps<typeof Input>, 'defaultValue' | 'value'> {
  item: Item
}

/** The title while it is edited. Enter and leaving the field take it over, Escape doesn't. */
export function RenameField<Item>({ item, className, ...rest }: RenameFieldProps<Item>) {
  const { t } = useTranslation()
  const { getItemId, getItemLabel } = useResourceListInternals()
  const { commitRename, cancelRename } = useResourceListActions()
  const itemId = getItemId(item)
  const { renaming } = useResourceListRowState(itemId)
  // Taking the field away also takes its focus, which must not count as a second answer.
  const isDone = useRef(false)
  useEffect(() => {
    if (!renaming) isDone.current = false
  }, [renaming])
  if (!renaming) return null

  const finish = (end: () => void) => {
    if (isDone.current) return
    isDone.current = true
    end()
  }
  return (
    <Input
      aria-label={t('common.rename')}
      dir="auto"
      autoFocus
      defaultValue={getItemLabel(item)}
      {...rest}
      data-no-dnd="true"
      className={cn('h-7 min-w-0 flex-1 px-1.5 text-sm text-foreground', className)}
      onFocus={(event) => event.currentTarget.select()}
      onBlur={(event) => {
        const { value } = event.currentTarget
        finish(() => commitRename(itemId, value))
      }}
      onClick={(event) => event.stopPropagation()}
      onPointerDown={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        // Enter also confirms what an input method offers.
        if (event.nativeEvent.isComposing) return
        const { value } = event.currentTarget
        if (event.key === 'Enter' || event.key === 'Escape') event.preventDefault()
        if (event.key === 'Enter') finish(() => commitRename(itemId, value))
        if (event.key === 'Escape') finish(() => cancelRename(itemId))
        event.stopPropagation()
      }}
    />
  )
}
