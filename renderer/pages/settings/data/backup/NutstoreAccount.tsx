import { backupErrorCodes } from '@shared/ipc/backup'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Input, toast } from '@renderer/components/kit'
import { SettingRow, useSetting } from '@renderer/components/settings'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

/** Signed in with a password that was made for this program alone. */
export function NutstoreAccount() {
  const { t } = useTranslation()
  const [token, setToken] = useSetting('data.backup.nutstore.token')
  const [user, setUser] = useState('')
  const [password, setPassword] = useState('')
  const [isChecking, setIsChecking] = useState(false)

  const checkConnection = async ({ isSigningIn = false } = {}) => {
    setIsChecking(true)
    try {
      await ipcApi.request('backup.list', { target: 'nutstore' })
      toast.success(t('settings.data.nutstore.checkConnection.success'))
    } catch (error) {
      if (isSigningIn && (error as { code?: string }).code === backupErrorCodes.WRONG_PASSWORD) {
        await setToken('')
        toast.error(t('settings.data.nutstore.wrong_password'))
      } else {
        tellFailure(error, 'settings.data.nutstore.checkConnection.fail')
      }
    }
    setIsChecking(false)
  }
  const signIn = async () => {
    if (!(await setToken(toToken(user.trim(), password)))) return
    setPassword('')
    await checkConnection({ isSigningIn: true })
  }

  if (token) {
    return (
      <SettingRow label={t('settings.data.nutstore.signed_in', { user: userOf(token) })}>
        <span className="flex flex-wrap gap-2">
          <Button variant="outline" size="sm" loading={isChecking} onClick={() => void checkConnection()}>
            {t('settings.data.nutstore.checkConnection.label')}
          </Button>
          <Button variant="outline" size="sm" onClick={() => void setToken('')}>
            {t('settings.data.nutstore.logout')}
          </Button>
        </span>
      </SettingRow>
    )
  }
  return (
    <form
      className="contents"
      onSubmit={(event) => {
        event.preventDefault()
        if (user.trim() && password) void signIn()
      }}
    >
      <SettingRow label={t('settings.data.nutstore.user')}>
        {(field) => (
          <Input
            {...field}
            value={user}
            autoComplete="off"
            spellCheck={false}
            className="h-8 w-64 max-w-full text-sm"
            onChange={(event) => setUser(event.target.value)}
          />
        )}
      </SettingRow>
      <SettingRow
        label={t('settings.data.nutstore.app_password')}
        help={t('settings.data.nutstore.app_password_help')}
      >
        {(field) => (
          <Input
            {...field}
            type="password"
            value={password}
            autoComplete="off"
            className="h-8 w-64 max-w-full text-sm"
            onChange={(event) => setPassword(event.target.value)}
          />
        )}
      </SettingRow>
      <SettingRow>
        <Button type="submit" size="sm" disabled={!user.trim() || !password}>
          {t('settings.data.nutstore.login')}
        </Button>
      </SettingRow>
    </form>
  )
}

/** As the service takes it: both in Base64, with a colon between them. */
function toToken(user: string, password: string): string {
  const bytes = new TextEncoder().encode(`${user}:${password}`)
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
}

function userOf(token: string): string {
  const bytes = Uint8Array.from(atob(token), (letter) => letter.charCodeAt(0))
  return new TextDecoder().decode(bytes).split(':')[0] ?? ''
}
