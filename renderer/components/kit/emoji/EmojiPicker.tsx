import { lazy, Suspense } from 'react'
import { useTranslation } from 'react-i18next'

export interface EmojiPickerProps {
  onEmojiClick: (emoji: string) => void
}

const Content = lazy(() => import('./EmojiPickerContent'))

/** Classes of the picker and its loading placeholder: of equal size, so that the popover around them doesn't jump. */
export const pickerFrame =
  'flex h-[min(22rem,calc(100dvh-6rem))] w-[min(20rem,calc(100vw-2rem))] flex-col overflow-hidden rounded-xl bg-popover text-popover-foreground'

/** An emoji picker, to be put into a popover. */
export function EmojiPicker(props: EmojiPickerProps) {
  const { t } = useTranslation()
  return (
    <Suspense
      fallback={
        <div
          data-ui="ui.emoji-picker.status"
          role="status"
          aria-busy
          aria-label={t('common.loading')}
          className={pickerFrame}
        />
      }
    >
      <Content {...props} />
    </Suspense>
  )
}
