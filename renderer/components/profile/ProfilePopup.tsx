import type { AvatarInput } from '@shared/ipc/profile'
import { type ChangeEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  createPopup,
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  EmojiPicker,
  Popover,
  PopoverContent,
  type PopupComponentProps,
  PopoverTrigger,
} from '@renderer/components/kit'
import { SettingGroup, SettingRow, SettingText } from '@renderer/components/settings'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'
import { prepareEntityImageBytes } from '@renderer/services/images'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { UserAvatar } from './UserAvatar'

function Profile({ open, resolve }: PopupComponentProps<void>) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={(next) => next || resolve()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('common.you')}</DialogTitle>
        </DialogHeader>
        <SettingGroup>
          <PictureRow />
          <SettingText
            preference="app.user.name"
            label={t('common.name')}
            help={t('profile.name_help')}
            input={{ className: 'w-56' }}
          />
        </SettingGroup>
      </DialogContent>
    </Dialog>
  )
}

function PictureRow() {
  const { t } = useTranslation()
  const [{ name, stored }] = useMultiplePreferences({ name: 'app.user.name', stored: 'app.user.avatar' })
  const [isPicking, setIsPicking] = useState(false)
  const fileInput = useRef<HTMLInputElement>(null)

  const change = async (prepare: () => AvatarInput | Promise<AvatarInput>) => {
    try {
      await ipcApi.request('profile.set_avatar', await prepare())
    } catch (error) {
      tellFailure(error, 'profile.picture_failed')
    }
  }
  const takeFile = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0]
    target.value = '' // Choosing the same file again is a change, too.
    if (file) void change(async () => ({ kind: 'image', data: await prepareEntityImageBytes(file) }))
  }
  return (
    <SettingRow className="justify-start gap-x-4 py-4">
      <UserAvatar name={name || t('common.you')} size="lg" />
      <div className="flex flex-wrap gap-2">
        <input
          ref={fileInput}
          type="file"
          accept="image/*"
          aria-label={t('settings.general.image_upload')}
          className="hidden"
          onChange={takeFile}
        />
        <Button size="sm" variant="outline" onClick={() => fileInput.current?.click()}>
          {t('settings.general.image_upload')}
        </Button>
        <Popover open={isPicking} onOpenChange={setIsPicking}>
          <PopoverTrigger asChild>
            <Button size="sm" variant="outline">
              {t('profile.emoji')}
            </Button>
          </PopoverTrigger>
          <PopoverContent className="w-auto p-0">
            <EmojiPicker
              onEmojiClick={(emoji) => {
                setIsPicking(false)
                void change(() => ({ kind: 'emoji', emoji }))
              }}
            />
          </PopoverContent>
        </Popover>
        {stored && (
          <Button size="sm" variant="ghost" onClick={() => void change(() => ({ kind: 'default' }))}>
            {t('profile.remove_picture')}
          </Button>
        )}
      </div>
    </SettingRow>
  )
}

/** The person's name and picture. */
export const ProfilePopup = createPopup(Profile)
