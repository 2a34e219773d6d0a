import { firstCharacter } from '@shared/utils/firstCharacter'

import { cn, EmojiIcon } from '@renderer/components/kit'
import { useAvatar } from '@renderer/hooks/useAvatar'
import { usePreference } from '@renderer/hooks/usePreference'

const sizes = { sm: { box: 'size-6 text-2xs', emoji: 10 }, lg: { box: 'size-14 text-xl', emoji: 26 } }

interface UserAvatarProps {
  name: string
  size?: keyof typeof sizes
  className?: string
}

/** The person: their picture, an emoji or the first letter of the name. */
export function UserAvatar({ name, size = 'sm', className }: UserAvatarProps) {
  const [chosen] = usePreference('app.user.avatar')
  const avatar = useAvatar()
  const { box, emoji } = sizes[size]
  return (
    <span
      data-ui="ui.user-avatar"
      className={cn(
        'flex shrink-0 items-center justify-center overflow-hidden rounded-full bg-secondary font-medium ring-1 ring-border',
        box,
        className,
      )}
    >
      {!chosen ? (
        firstCharacter(name).toUpperCase()
      ) : isEmoji(avatar) ? (
        <EmojiIcon emoji={avatar} fluid fontSize={emoji} />
      ) : (
        <img src={avatar} alt={name} draggable={false} className="size-full object-cover" />
      )}
    </span>
  )
}

const isEmoji = (text: string): boolean => /^\p{RGI_Emoji}$/v.test(text)
