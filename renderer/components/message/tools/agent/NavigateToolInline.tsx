import { isRecord } from '@shared/utils/isRecord'
import { CheckIcon, CompassIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { toText } from '../toolOutputs'
import { getText } from './fields'

/** The assistant proposes a page; whoever reads it goes there or doesn't. */
export function NavigateToolInline({ input, output }: { input: unknown; output: unknown }) {
  const { t, i18n } = useTranslation()
  const navigateToRoute = useOptionalMessageListActions()?.navigateToRoute
  const path = getText(input, 'path') ?? ''
  const query = isRecord(input) && isRecord(input['query']) ? input['query'] : {}
  const labelKey = getRouteLabelKey(path)
  return (
    <Button
      variant="outline"
      size="sm"
      data-ui="chat.navigate-tool-inline"
      className="self-start"
      disabled={!path || !navigateToRoute}
      onClick={() => navigateToRoute?.({ path, query: query as Record<string, string> })}
    >
      <CompassIcon aria-hidden />
      {i18n.exists(labelKey) ? t(labelKey) : `📍 ${path}`}
      {toText(output).includes('Navigate link created') && <CheckIcon aria-hidden className="text-success" />}
    </Button>
  )
}

const PAGE_LABELS: Readonly<Record<string, string>> = {
  agents: 'title.work',
  chat: 'agent.session.group.conversation',
  'mini-app': 'title.apps',
}

/** As the menus call the page. */
function getRouteLabelKey(path: string): string {
  const [, area, page = ''] = path.replace(/\?.*/, '').split('/')
  if (area === 'settings') return page ? `settings.menu.${page.replaceAll('-', '_')}` : 'title.settings'
  return PAGE_LABELS[page] ?? `title.${page}`
}
