import { type ComponentProps, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Tooltip, walkByArrows } from '../../kit'
import type { NoteEditor } from '../NoteEditor'
import { getDisabledState, getFormattingState } from './formattingState'
import { getToolbarItems } from './toolbarItems'
import { useFormattingState } from './useFormattingState'

/** A button for each command that has one. */
export function Toolbar({ editor }: { editor: NoteEditor }) {
  const { t } = useTranslation()
  const state = useFormattingState(editor)
  const items = getToolbarItems()
  const canFocus = (id: string | undefined) =>
    items.some((item) => item.type === 'command' && item.id === id && !getDisabledState(state, item.command))
  const [last, setLast] = useState<string>()
  const stop = canFocus(last) ? last : items.find(({ id }) => canFocus(id))?.id
  return (
    <div
      role="toolbar"
      aria-label={t('richEditor.formatting')}
      className="ToolbarWrapper"
      onKeyDown={(event) => walkByArrows(event, 'button:enabled', ['ArrowLeft', 'ArrowRight'])}
    >
      {items.map((item) =>
        item.type === 'divider' ? (
          <div key={item.id} className="ToolbarDivider" />
        ) : (
          <Tooltip key={item.id} content={t(`richEditor.toolbar.${item.command}`)}>
            <ToolbarButton
              aria-label={t(`richEditor.toolbar.${item.command}`)}
              $active={getFormattingState(state, item.command)}
              $disabled={getDisabledState(state, item.command)}
              tabIndex={item.id === stop ? 0 : -1}
              onFocus={() => setLast(item.id)}
              onClick={() => item.handler(editor.tiptap)}
            >
              <item.icon size={16} />
            </ToolbarButton>
          </Tooltip>
        ),
      )}
    </div>
  )
}

interface ToolbarButtonProps extends ComponentProps<'button'> {
  $active: boolean
  $disabled: boolean
}

function ToolbarButton({ $active, $disabled, className, ...rest }: ToolbarButtonProps) {
  return (
    <button
      type="button"
      aria-pressed={$active}
      disabled={$disabled}
      // The text keeps its selection.
      onMouseDown={(event) => event.preventDefault()}
      {...rest}
      className={cn('ToolbarButton', $active && 'is-active', $disabled && 'is-disabled', className)}
    />
  )
}
