import { useTranslation } from 'react-i18next'

import { mergeUiProps } from '@renderer/components/kit'

import { useChatMarkdownRender } from '../markdown/context'
import type { ElementProps } from '../markdown/elements/types'
import { CitationTooltip } from './CitationTooltip'
import { isLinkedCitation } from './markers'

/** The number of a source in a text. */
export function CitationSup({
  node: _node,
  children,
  ...rest
}: ElementProps<'sup'> & { 'data-citation'?: string }) {
  const { t } = useTranslation()
  const registry = useChatMarkdownRender()?.citationRegistry
  const number = Number(rest['data-citation'])
  const citation = number > 0 && Number.isSafeInteger(number) ? registry?.get(number) : undefined
  const text = number > 0 ? [<span key="start">[</span>, children, <span key="end">]</span>] : children
  // The number of a page is a link, which has the card itself.
  if (!citation || isLinkedCitation(citation)) {
    return <sup {...mergeUiProps(rest, 'chat.citation-sup')}>{text}</sup>
  }
  return (
    <CitationTooltip citation={citation}>
      <sup
        {...mergeUiProps(rest, 'chat.citation-sup.button')}
        role="button"
        tabIndex={0}
        aria-label={t('message.citation_source', { number })}
      >
        {text}
      </sup>
    </CitationTooltip>
  )
}
