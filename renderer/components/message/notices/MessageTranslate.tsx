import { LanguagesIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { DotsLoader } from '@renderer/components/kit'

import type { CitedText } from '../citations/useCitedText'
import { ChatMarkdown, type ChatMarkdownBlock } from '../markdown/ChatMarkdown'
import { LabelledRule } from './LabelledRule'

interface MessageTranslateProps extends CitedText {
  block: ChatMarkdownBlock
  lang?: string
}

export function MessageTranslate({ block, lang, ...cited }: MessageTranslateProps) {
  const { t } = useTranslation()
  const isWaiting = !block.content || block.content === t('translate.processing')
  return (
    <div data-ui="chat.message-translate" className="flex flex-col gap-3">
      <LabelledRule>
        <LanguagesIcon size={14} aria-hidden />
      </LabelledRule>
      {isWaiting && <DotsLoader size={8} speed={0.8} color="var(--foreground)" />}
      <div lang={lang}>
        <ChatMarkdown block={block} {...cited} />
      </div>
    </div>
  )
}
