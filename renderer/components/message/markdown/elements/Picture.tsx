import { ImageIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ImageViewer } from '@renderer/components/kit'
import { isHeavySvgAddress } from '@renderer/services/images/heavyDrawings'

import type { ElementProps } from './types'

/** Pictures that the user wanted to see; a view that was scrolled away shows them again. */
const wanted = new Set<string>()

/**
 * A picture. One from the network waits for a press: whoever has a model write an address learns with every picture
 * that loads by itself what the address says, and that could be the whole conversation.
 */
export function Picture({ node: _node, src, alt = '', title, width, height }: ElementProps<'img'>) {
  const { t } = useTranslation()
  const [isWanted, setIsWanted] = useState(() => wanted.has(String(src)))
  if (typeof src !== 'string' || !/^(?:https?:\/\/|data:)/i.test(src)) return alt || null
  if (isHeavySvgAddress(src)) return alt || t('preview.too_large')
  if (src.startsWith('data:') || isWanted)
    return <ImageViewer src={src} alt={alt} title={title} width={width} height={height} />
  return (
    <button
      type="button"
      data-ui="chat.remote-picture"
      className="remote-picture"
      title={src}
      onClick={() => {
        wanted.add(src)
        setIsWanted(true)
      }}
    >
      <ImageIcon aria-hidden size={16} />
      <span>{alt || t('models.type.image')}</span>
      <span className="text-muted-foreground">{URL.parse(src)?.host}</span>
    </button>
  )
}
