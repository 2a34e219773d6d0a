import type { AvatarInput } from '@shared/ipc/profile'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  createPopup,
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  EmojiPicker,
  FileButton,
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
            label={t('profile.name')}
            help={t('profile.name_help', { variable: '{{username}}' })}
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

  const change = async (prepare: () => AvatarInput | Promise<AvatarInput>) => {
    try {
      await ipcApi.request('profile.set_avatar', await prepare())
    } catch (error) {
      tellFailure(error, 'profile.picture_failed')
    }
  }
  return (
    <SettingRow className="justify-start gap-x-4 py-4">
      <UserAvatar name={name || t('common.you')} size="lg" />
      <div className="flex flex-wrap gap-2">
        <FileButton
          label={t('settings.general.image_upload')}
          accept="image/*"
          onFile={(file) =>
            void change(async () => ({ kind: 'image', data: await prepareEntityImageBytes(file) }))
          }
        />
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
