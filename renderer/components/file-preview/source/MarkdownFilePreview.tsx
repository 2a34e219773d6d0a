import { dirnameSimple } from '@shared/data/file'
import { keepLines } from '@shared/markdown/keepLines'
import { limitMarks } from '@shared/markdown/limitMarks'
import { joinPath } from '@renderer/components/kit'
import { type ComponentProps, type ReactNode, useEffect, useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  CHAT_MARKDOWN_COMPONENTS,
  type MarkdownComponents,
} from '@renderer/components/message/markdown/elements'
import { Picture } from '@renderer/components/message/markdown/elements/Picture'
import { Markdown } from '@renderer/components/message/markdown/MarkdownCore'

import { toSafeFileUrl } from '../paths'
import type { FilePreviewPluginProps } from '../plugins'
import { SourceFilePreview } from './SourceFilePreview'

/** What a file says about itself, a "name: value" a line. Markdown would make a heading of it; the source shows it. */
const FRONT_MATTER =
  /^\uFEFF?---[ \t]*\r?\n(?:(?:[^\s:#-][^:\n]*:|[ \t]+\S|-[ \t]|#).*\n)+---[ \t]*(?:\r?\n|$)/

export default function MarkdownFilePreview(props: FilePreviewPluginProps) {
  const { t } = useTranslation()
  const id = useId()
  const folder = dirnameSimple(props.filePath)
  const components = useMemo(() => withPicturesOf(folder), [folder])
  return (
    <SourceFilePreview {...props} kind="markdown" maxMebibytes={5}>
      {(text) => (
        <ByPieces text={limitMarks(text.replace(FRONT_MATTER, '') || text)}>
          {(part) => (
            <Markdown
              id={id}
              isFile
              components={components}
              footnoteLabel={t('common.footnotes')}
              className="mx-auto w-full max-w-224 px-8 py-6"
            >
              {keepLines(part, { isFile: true })}
            </Markdown>
          )}
        </ByPieces>
      )}
    </SourceFilePreview>
  )
}

/** So many letters are drawn without holding up the window. */
const PIECE = 20_000

/** Draws the beginning of a text at once, and the rest bit by bit, up to a blank line each time. */
function ByPieces({ text, children: draw }: { text: string; children: (part: string) => ReactNode }) {
  const [wished, setWished] = useState(PIECE)
  const end = useMemo(() => {
    const blankLine = /\n[ \t\r]*\n/g
    blankLine.lastIndex = wished
    return wished < text.length && blankLine.test(text) ? blankLine.lastIndex : text.length
  }, [text, wished])
  useEffect(() => {
    if (end === text.length) return undefined
    const timer = setTimeout(() => setWished(end + PIECE))
    return () => clearTimeout(timer)
  }, [end, text])
  return draw(text.slice(0, end))
}

/** Pictures that lie beside the text are shown; those from the web wait to be asked for, as in a conversation. */
function withPicturesOf(folder: string): MarkdownComponents {
  return {
    ...CHAT_MARKDOWN_COMPONENTS,
    img({ node, ...props }) {
      const { src = '', alt = '' } = props
      const isOwn = typeof src === 'string' && src !== '' && !/^(?:[a-z][a-z\d+.-]*:|[/\\#])/i.test(src)
      if (!isOwn) return <Picture node={node} {...props} />
      return <OwnPicture {...props} alt={alt} src={toSafeFileUrl(joinPath(folder, decode(src)))} />
    },
  }
}

/** One that isn't there leaves its description. */
function OwnPicture({ alt, ...rest }: ComponentProps<'img'>) {
  const [isMissing, setIsMissing] = useState(false)
  return isMissing ? alt : <img {...rest} alt={alt} loading="lazy" onError={() => setIsMissing(true)} />
}

function decode(address: string): string {
  const [path = ''] = address.split(/[?#]/)
  try {
    return decodeURIComponent(path)
  } catch {
    return path // A "%" that stands for itself.
  }
}
