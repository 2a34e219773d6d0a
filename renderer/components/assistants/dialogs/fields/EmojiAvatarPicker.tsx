import { type ComponentProps, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, EmojiAvatar, EmojiPicker, Popover, PopoverContent, PopoverTrigger } from '../../../kit'

interface EmojiAvatarPickerProps extends Omit<ComponentProps<typeof Button>, 'value' | 'onChange'> {
  value: string
  /** Shown while none is chosen. */
  fallback: string
  onChange: (emoji: string) => void
}

/** The picture of an assistant or agent. */
export function EmojiAvatarPicker({ value, fallback, onChange, ...rest }: EmojiAvatarPickerProps) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="icon"
          aria-label={t('library.config.dialogs.create.avatar_aria')}
          {...rest}
        >
          <EmojiAvatar size={36} fontSize={18}>
            {value || fallback}
          </EmojiAvatar>
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-auto p-0">
        <EmojiPicker
          onEmojiClick={(emoji) => {
            onChange(emoji)
            setIsOpen(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}
