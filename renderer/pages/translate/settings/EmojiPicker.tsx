import { ChevronDownIcon, ChevronUpIcon } from 'lucide-react'
import { useState } from 'react'

import {
  Button,
  cn,
  InputGroup,
  InputGroupAddon,
  Popover,
  PopoverContent,
  PopoverTrigger,
} from '@renderer/components/kit'

const EMOJI_OPTIONS: readonly string[] = (
  '🏳️ 🌍 🌏 🌎 🇧🇷 🇲🇽 🇳🇱 🇧🇪 🇸🇪 🇳🇴 🇩🇰 🇫🇮 🇮🇸 🇮🇪 🇨🇿 🇸🇰 🇭🇺 🇧🇬 🇷🇸 🇭🇷 🇸🇮 🇺🇦 🇱🇹 🇱🇻 ' +
  '🇪🇪 🇮🇱 🇮🇷 🇮🇳 🇧🇩 🇱🇰 🇳🇵 🇲🇲 🇰🇭 🇱🇦 🇲🇳 🇵🇭 🇰🇿 🇺🇿 🇬🇪 🇦🇲 🇦🇿 🇪🇹 🇰🇪 🇿🇦'
).split(' ')

interface EmojiPickerProps {
  value: string
  onChange: (emoji: string) => void
}

/** The flag of a language. */
export function EmojiPicker({ value, onChange }: EmojiPickerProps) {
  const [isOpen, setIsOpen] = useState(false)
  const Chevron = isOpen ? ChevronUpIcon : ChevronDownIcon
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <InputGroup size="sm" className="w-fit">
        <InputGroupAddon>
          <PopoverTrigger asChild>
            <Button
              variant="ghost"
              size="sm"
              aria-label={value}
              className={cn('gap-1 px-2', isOpen && 'bg-accent')}
            >
              {value}
              <Chevron aria-hidden className="size-3" />
            </Button>
          </PopoverTrigger>
        </InputGroupAddon>
      </InputGroup>
      <PopoverContent align="start" sideOffset={4} className="max-h-64 w-auto overflow-y-auto p-1.5">
        <div className="grid grid-cols-4 gap-0.5">
          {EMOJI_OPTIONS.map((emoji) => (
            <Button
              key={emoji}
              variant="ghost"
              size="icon-sm"
              aria-label={emoji}
              aria-pressed={emoji === value}
              className={cn('text-base', emoji === value && 'bg-accent')}
              onClick={() => {
                onChange(emoji)
                setIsOpen(false)
              }}
            >
              {emoji}
            </Button>
          ))}
        </div>
      </PopoverContent>
    </Popover>
  )
}
