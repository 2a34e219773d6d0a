import { CheckIcon, UnlinkIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Input } from '../../kit'
import { AskBox } from '../views/AskBox'
import { useRequest } from '../views/useRequest'
import type { LinkDialogRequest } from './requests'

export function LinkDialog() {
  const [request, close] = useRequest<LinkDialogRequest>('openLinkDialog')
  return request && <LinkInput request={request} close={close} />
}

function LinkInput({ request, close }: { request: LinkDialogRequest; close: () => void }) {
  const { t } = useTranslation()
  const { defaultValue, position, onSubmit, onCancel } = request
  const [address, setAddress] = useState(defaultValue)
  const submit = (href: string) => {
    close()
    onSubmit(href)
  }
  const cancel = () => {
    close()
    onCancel()
  }
  return (
    <AskBox position={position} label={t('richEditor.toolbar.link')} onEscape={cancel} onLeave={close}>
      <form
        className="flex items-center gap-1"
        onSubmit={(event) => {
          event.preventDefault()
          submit(address)
        }}
      >
        <Input
          autoFocus
          aria-label={t('richEditor.link.address')}
          placeholder="https://"
          value={address}
          onChange={(event) => setAddress(event.target.value)}
        />
        <Button type="submit" size="icon" variant="ghost" aria-label={t('common.confirm')}>
          <CheckIcon />
        </Button>
        {defaultValue && (
          <Button
            type="button"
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
