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
  const labelKey = getRouteLabelKeys(path).find((key) => i18n.exists(key))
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
      {labelKey ? t(labelKey) : `📍 ${path}`}
      {toText(output).includes('Navigate link created') && <CheckIcon aria-hidden className="text-success" />}
    </Button>
  )
}

const PAGE_LABELS: Readonly<Record<string, string>> = {
  agents: 'title.work',
  chat: 'agent.session.group.conversation',
  'mini-app': 'title.apps',
}

/** As the menus call the page; the first that exists. */
function getRouteLabelKeys(path: string): string[] {
  const [, area, page = ''] = path.replace(/\?.*/, '').split('/')
  if (area !== 'settings') return [PAGE_LABELS[page] ?? `title.${page}`]
  if (!page) return ['title.settings']
  const name = page.replaceAll('-', '_')
  return [`settings.menu.${name}`, `settings.${name}.title`, `title.${name}`]
}
