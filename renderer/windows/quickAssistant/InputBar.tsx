import type { Model } from '@shared/data/model'
import { type ChangeEventHandler, type KeyboardEventHandler, type RefObject, useEffect } from 'react'

import { ModelAvatar, useTimer } from '@renderer/components/kit'

interface InputBarProps {
  input: RefObject<HTMLInputElement | null>
  text: string
  model: Model | undefined
  placeholder: string
  loading: boolean
  /** A blinking caret would keep a hidden window busy. */
  isShown: boolean
  onKeyDown: KeyboardEventHandler<HTMLInputElement>
  onChange: ChangeEventHandler<HTMLInputElement>
}

export function InputBar({
  input,
  text,
  model,
  placeholder,
  loading,
  isShown,
  onKeyDown,
  onChange,
}: InputBarProps) {
  const { setTimeoutTimer } = useTimer()
  // The caret comes back after every answer.
  useEffect(() => {
    if (isShown && !loading) setTimeoutTimer('focus', () => input.current?.focus(), 0)
  }, [input, isShown, loading, setTimeoutTimer])
  return (
    <div data-ui="quick-assistant.input-bar" className="flex h-14 shrink-0 items-center gap-3 border-b px-4">
      {model && <ModelAvatar model={model} size={30} />}
      <input
        ref={input}
        dir="auto"
        value={text}
        placeholder={placeholder}
        aria-label={placeholder}
        onKeyDown={onKeyDown}
        onChange={onChange}
        className="h-full min-w-0 flex-1 bg-transparent text-base outline-none placeholder:text-muted-foreground"
      />
    </div>
  )
}
