import type { CSSProperties } from 'react'

import type { MessageRenderConfig } from './preferences'

/** The letters that the person has chosen for messages; the class "message-text" below takes them. */
export const toLetters = ({ fontSize, messageFont }: MessageRenderConfig) =>
  ({
    '--message-size': `${fontSize / 16}rem`,
    ...(messageFont === 'serif' && { '--message-font': 'var(--font-family-serif)' }),
  }) as CSSProperties
