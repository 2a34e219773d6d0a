import { TextWrapIcon } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, CopyButton, NormalTooltip } from '@renderer/components/kit'
import { useMessageRenderConfig } from '@renderer/components/message-list'
import { usePreference } from '@renderer/hooks/usePreference'

import { useCodeStyle } from './CodeStyleProvider'
import { CodeViewer } from './CodeViewer'
import { useHasBeenIdle } from './useHasBeenIdle'

export interface CodeBlockProps {
  /** Names the block when a new version of its code is written back into the message. */
  id?: string
  code: string
  language?: string
}

/** Code in a message, with its colours, ready to be copied. */
export function CodeBlock({ id, code, language = 'text' }: CodeBlockProps) {
  const { frameStyle } = useCodeStyle()
  const { fontSize } = useMessageRenderConfig()
  const [hasLineNumbers] = usePreference('chat.code.line_numbers')
  const [wrapsByDefault] = usePreference('chat.code.wrap')
  const [wrapChoice, setWrapChoice] = useState<boolean>()
  const isWrapped = wrapChoice ?? wrapsByDefault
  const viewerOptions = useMemo(() => ({ lineNumbers: hasLineNumbers }), [hasLineNumbers])
  // The tools of a short block cost more than the block, and a conversation may open with dozens of them.
  const hasTools = useHasBeenIdle()
  return (
    <figure className="code-block" data-ui="chat.code-block" data-code-block-id={id} style={frameStyle}>
      <figcaption className="code-bar">
        <span className="flex-1 truncate">{language}</span>
        {hasTools && <CodeTools code={code} isWrapped={isWrapped} onWrap={setWrapChoice} />}
      </figcaption>
      <CodeViewer
        value={code}
        language={language}
        fontSize={fontSize - 1}
        expanded
        wrapped={isWrapped}
        options={viewerOptions}
      />
    </figure>
  )
}

interface CodeToolsProps {
  code: string
  isWrapped: boolean
  onWrap: (isWrapped: boolean) => void
}

function CodeTools({ code, isWrapped, onWrap }: CodeToolsProps) {
  const { t } = useTranslation()
  const wrapLabel = isWrapped ? t('code_block.wrap.off') : t('code_block.wrap.on')
  return (
    <>
      <NormalTooltip content={wrapLabel}>
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={wrapLabel}
          aria-pressed={isWrapped}
          onClick={() => onWrap(!isWrapped)}
        >
          <TextWrapIcon aria-hidden />
        </Button>
      </NormalTooltip>
      <CopyButton textToCopy={code} tooltip={t('code_block.copy.source')} successFeedback="icon" />
    </>
  )
}
