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
  const [isOpening, setIsOpening] = useState(false)
  const [failure, setFailure] = useState<string>()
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
  /** The program is installed first when it is missing. */
  const signIn = async () => {
    setIsOpening(true)
    setFailure(undefined)
    const answer = await ipcApi.request('code_cli.sign_in_claude')
    setIsOpening(false)
    if (!answer.success) setFailure(answer.message)
  }
  return (
    <SettingGroup>
      {isSignedIn ? (
        <SettingRow label={<SignedIn>{t('settings.provider.claude_code.signed_in')}</SignedIn>} />
      ) : (
        <SettingRow
          label={t('settings.provider.claude_code.description')}
          help={t('settings.provider.claude_code.how')}
          error={failure}
        >
          <Button variant="outline" size="sm" loading={isOpening} onClick={() => void signIn()}>
            {t('settings.provider.claude_code.login')}
          </Button>
        </SettingRow>
      )}
    </SettingGroup>
  )
}
