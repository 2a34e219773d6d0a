import type { Preferences } from '@shared/data/preference'
import { type ComponentProps, useEffect, useState } from 'react'

import { TextareaInput } from '@renderer/components/kit'
import { AutoSaver } from '@renderer/hooks/AutoSaver'
import { useAutoSaver } from '@renderer/hooks/useAutoSaver'
import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'
import { tellFailure } from '@renderer/services/tellFailure'

import { SettingRow } from './SettingLayout'
import type { TextKey } from './SettingText'

/** A long text of the settings. It is stored whenever the typing pauses, and at the latest when its field goes. */
export function useLongText(preference: TextKey): [text: string, change: (text: string) => void] {
  const [stored, store] = usePreference(preference)
  const latest = useLatest(store)
  const [saver] = useState(
    () =>
      new AutoSaver<{ text: string }, string>({
        values: { text: stored },
        diff: (known, { text }) => (text === known.text ? null : text),
        async save(text) {
          await latest.current(text as Preferences[TextKey])
          return { text }
        },
        onError: (error) => tellFailure(error, 'settings.save_failed'),
      }),
  )
  // Another window may have changed it.
  useEffect(() => saver.follow({ text: stored }), [saver, stored])
  const { text } = useAutoSaver(saver).values
  return [text, (next) => saver.change({ text: next })]
}

interface SettingTextAreaProps extends Omit<ComponentProps<typeof SettingRow>, 'children'> {
  preference: TextKey
  placeholder?: string
}

/** Its row. */
export function SettingTextArea({ preference, placeholder, ...row }: SettingTextAreaProps) {
  const [text, change] = useLongText(preference)
  return (
    <SettingRow {...row} className="items-start">
      {(field) => (
        <TextareaInput
          {...field}
          value={text}
          placeholder={placeholder}
          rows={3}
          className="max-h-60 w-88 max-w-full text-sm"
          onValueChange={change}
        />
      )}
    </SettingRow>
  )
}
