import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'
import { ipcApi } from '@renderer/services/ipcApi'

import { SignedIn } from './LoginOauthPanel'

/** Claude Code, the program, signs people in by itself; here they only see whether it has. */
export function ClaudeCodeSettings() {
  const { t } = useTranslation()
  const [isSignedIn, setIsSignedIn] = useState<boolean>()
  const check = () => {
    ipcApi.request('code_cli.check_claude_login').then(setIsSignedIn, () => setIsSignedIn(false))
  }
  // They come back from the terminal in which they have signed in.
  useEffect(() => {
    check()
    window.addEventListener('focus', check)
    return () => window.removeEventListener('focus', check)
  }, [])
  if (isSignedIn === undefined) return null
  return (
    <SettingGroup>
      {isSignedIn ? (
        <SettingRow label={<SignedIn>{t('settings.provider.claude_code.signed_in')}</SignedIn>} />
      ) : (
        <SettingRow
          label={t('settings.provider.claude_code.description')}
          help={t('settings.provider.claude_code.how')}
        >
          <Button variant="outline" size="sm" onClick={check}>
            {t('settings.provider.claude_code.check')}
          </Button>
        </SettingRow>
      )}
    </SettingGroup>
  )
}
