import { CheckIcon, UnlinkIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button, Input } from '../../kit'
import { AskBox } from '../views/AskBox'
import { useRequest } from '../views/useRequest'
import type { LinkDialogRequest } from './requests'

export function LinkDialog() {
  const { t } = useTranslation()
  const [request, close] = useRequest<LinkDialogRequest>('openLinkDialog')
  if (!request) return null
  const { defaultValue, position, onSubmit, onCancel } = request
  const submit = (href: string) => {
    close()
    onSubmit(href)
  }
  const cancel = () => {
    close()
    onCancel()
  }
  return (
    <AskBox position={position} label={t('richEditor.toolbar.link')} onEscape={cancel} onLeave={cancel}>
      <form
        className="flex items-center gap-1"
        onSubmit={(event) => {
          event.preventDefault()
          submit(String(new FormData(event.currentTarget).get('href')))
        }}
      >
        <Input
          autoFocus
          name="href"
          aria-label={t('richEditor.link.address')}
          placeholder="https://"
          defaultValue={defaultValue}
        />
        <Button type="submit" size="icon" variant="ghost" aria-label={t('common.confirm')}>
          <CheckIcon />
        </Button>
        {defaultValue && (
          <Button
            size="icon"
            variant="ghost"
            aria-label={t('richEditor.link.remove')}
            onClick={() => submit('')}
          >
            <UnlinkIcon />
          </Button>
        )}
      </form>
    </AskBox>
  )
}
