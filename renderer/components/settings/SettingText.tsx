import type { PreferenceKey, Preferences } from '@shared/data/preference'
import { type ComponentProps, useRef, useState } from 'react'

import { cn, Input } from '@renderer/components/kit'

import { SettingRow } from './SettingLayout'
import { useSetting } from './useSetting'

export type TextKey = { [Key in PreferenceKey]: Preferences[Key] extends string ? Key : never }[PreferenceKey]

interface SettingInputProps extends Omit<ComponentProps<typeof SettingRow>, 'children' | 'error'> {
  value: string
  /** False: it could not be stored, and the text stays in the field. */
  onStore: (text: string) => Promise<boolean>
  /** What is wrong with a text; such a text isn't stored. */
  check?: (text: string) => string | undefined
  /** What a person means who types less than is needed, as in an address. */
  complete?: (text: string) => string
  input?: ComponentProps<typeof Input>
}

/** The row of a text that is typed. It is stored when the field is left, or with Enter; Escape takes it back. */
export function SettingInput({ value, onStore, check, complete, input, ...row }: SettingInputProps) {
  const [draft, setDraft] = useState<string>()
  const [error, setError] = useState<string>()
  const storing = useRef<string>(undefined)

  const change = (text: string | undefined) => {
    setDraft(text)
    setError(undefined)
  }
  const commit = async () => {
    // Enter stores it, and the field may be left before that is done.
    if (draft === undefined || draft === storing.current) return
    const text = complete?.(draft.trim()) ?? draft.trim()
    const fault = check?.(text)
    setError(fault)
    if (fault) return
    storing.current = draft
    const isStored = text === value || (await onStore(text))
    storing.current = undefined
    // Somebody may type on meanwhile.
    if (isStored) setDraft((now) => (now === draft ? undefined : now))
  }
  return (
    <SettingRow {...row} error={error}>
      {(field) => (
        <Input
          {...field}
          {...input}
          value={draft ?? value}
          aria-invalid={error !== undefined}
          className={cn('h-8 w-64 max-w-full text-sm', input?.className)}
          onChange={(event) => change(event.target.value)}
          onBlur={() => void commit()}
          onKeyDown={(event) => {
            if (event.nativeEvent.isComposing) return
            if (event.key === 'Enter') void commit()
            if (event.key === 'Escape' && draft !== undefined) {
              event.preventDefault()
              change(undefined)
            }
          }}
        />
      )}
    </SettingRow>
  )
}

interface SettingTextProps extends Omit<SettingInputProps, 'value' | 'onStore'> {
  preference: TextKey
}

/** The same for a setting that is a text. */
export function SettingText({ preference, ...row }: SettingTextProps) {
  const [value, store] = useSetting(preference)
  return <SettingInput {...row} value={value} onStore={(text) => store(text as Preferences[TextKey])} />
}
