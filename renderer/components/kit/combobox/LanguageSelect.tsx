import type { CSSProperties, ReactNode } from 'react'

import { cn } from '../classes'
import { Combobox } from './Combobox'
import type { ComboboxOption } from './options'

interface SelectableLanguage {
  langCode: string
  /** The language's name. */
  value: ReactNode
  emoji?: string
}

interface LanguageSelectProps {
  /** Absent until they are loaded. */
  languages: readonly SelectableLanguage[] | undefined
  value?: string
  onChange: (code: string) => void | Promise<void>
  showSearch?: boolean
  size?: 'small' | 'middle' | 'large'
  placeholder?: string
  disabled?: boolean
  className?: string
  style?: CSSProperties
  'aria-label'?: string
}

const sizes = { small: 'sm', middle: 'default', large: 'lg' } as const

interface LanguageOption extends ComboboxOption {
  content: ReactNode
}

function toOption({ langCode, value, emoji }: SelectableLanguage): LanguageOption {
  const isText = typeof value === 'string' || typeof value === 'number'
  return {
    value: langCode,
    label: isText ? String(value) : langCode,
    icon: emoji ? <span aria-hidden>{emoji}</span> : undefined,
    content: isText ? (
      <span data-ui="ui.render-text-content" className="truncate">
        {value}
      </span>
    ) : (
      value
    ),
  }
}

function renderLanguage({ icon, content }: LanguageOption): ReactNode {
  return (
    <>
      {icon}
      {content}
    </>
  )
}

/** A select field for the language to translate from or to. */
export function LanguageSelect({
  languages,
  onChange,
  showSearch = false,
  size = 'middle',
  disabled,
  className,
  value,
  ...rest
}: LanguageSelectProps) {
  const options = languages?.map(toOption) ?? []
  const chosen = options.find((option) => option.value === value)
  return (
    <Combobox
      {...rest}
      options={options}
      value={value}
      onChange={(code) => void onChange(code)}
      searchable={showSearch}
      renderValue={
        chosen &&
        (() => <span className="flex min-w-0 flex-1 items-center gap-2">{renderLanguage(chosen)}</span>)
      }
      renderOption={renderLanguage}
      size={sizes[size]}
      disabled={disabled || !languages}
      className={cn(!languages && 'animate-pulse', className)}
    />
  )
}
