import { type ComponentProps, useLayoutEffect, useRef, useState } from 'react'

import { tellFailure } from '@renderer/services/tellFailure'

interface InPlaceEditOptions {
  /** With it the edit begins at once. */
  initialValue?: string
  /** A rejection keeps the edit open. */
  onSave: (value: string) => unknown
  onCancel?: () => void
  onError?: (error: Error) => void
  autoSelectOnStart?: boolean
  trimOnSave?: boolean
}

/** A text that is edited where it stands: Enter or leaving the field stores it, Escape takes it back. */
export function useInPlaceEdit({
  initialValue,
  onSave,
  onCancel,
  onError,
  autoSelectOnStart = true,
  trimOnSave = true,
}: InPlaceEditOptions) {
  const [edit, setEdit] = useState(
    initialValue === undefined ? undefined : { start: initialValue, value: initialValue },
  )
  const [isSaving, setIsSaving] = useState(false)
  /** Enter takes the field away, and that counts as leaving it. */
  const isBusy = useRef(false)
  const ref = useRef<HTMLInputElement>(null)

  const isEditing = edit !== undefined
  useLayoutEffect(() => {
    if (!isEditing) return
    ref.current?.focus()
    if (autoSelectOnStart) ref.current?.select()
  }, [isEditing, autoSelectOnStart])

  const startEdit = (value: string) => setEdit({ start: value, value })
  const cancelEdit = () => {
    setEdit(undefined)
    onCancel?.()
  }
  const saveEdit = async () => {
    if (!edit || isBusy.current) return
    const value = trimOnSave ? edit.value.trim() : edit.value
    if (value === edit.start) return cancelEdit()
    isBusy.current = true
    setIsSaving(true)
    try {
      await onSave(value)
      setEdit(undefined)
    } catch (error) {
      if (onError) onError(error as Error)
      else tellFailure(error, 'common.save_failed', 'Error saving in-place edit')
    } finally {
      isBusy.current = false
      setIsSaving(false)
    }
  }
  const inputProps: ComponentProps<'input'> = {
    ref,
    value: edit?.value ?? '',
    disabled: isSaving,
    onChange: ({ target }) => setEdit((now) => now && { ...now, value: target.value }),
    onBlur: () => void saveEdit(),
    onKeyDown: (event) => {
      if (event.nativeEvent.isComposing) return
      // The row below would fold, or move the focus.
      event.stopPropagation()
      if (event.key !== 'Enter' && event.key !== 'Escape') return
      event.preventDefault()
      if (event.key === 'Enter') void saveEdit()
      else cancelEdit()
    },
  }
  return { isEditing, isSaving, startEdit, saveEdit, cancelEdit, inputProps }
}
