import type { ComponentProps } from 'react'

import { mergeUiProps } from '../uiProps'
import { DynamicIcon } from './DynamicIcon'

/** Background colour and short text of the icon for each file type. */
const fileMarks = {
  css: ['#2965f1', '#'],
  html: ['#d2451e', '<>'],
  javascript: ['#f0d43a', 'JS'],
  json: ['#5d6670', '{}'],
  markdown: ['#3f6fa8', 'M'],
  python: ['#35699d', 'PY'],
  svg: ['#b45f06', 'SVG'],
  text: ['#6b7480', 'TXT'],
  typescript: ['#2f74c0', 'TS'],
  xml: ['#3b7a3f', '</>'],
} as const

type FileMark = keyof typeof fileMarks

interface IconProps extends Omit<ComponentProps<'svg'>, 'ref'> {
  icon: `file:${FileMark}` | `lucide:${string}`
}

/** An icon from the sets that come with the application: "file:html", "lucide:house". */
export function Icon({ icon, width = '1em', height = '1em', ...rest }: IconProps) {
  const [set, name] = icon.split(':', 2) as ['file' | 'lucide', string]
  if (set === 'lucide') {
    return <DynamicIcon name={name} width={width} height={height} {...mergeUiProps(rest, 'ui.icon')} />
  }
  const [ground, sign] = fileMarks[name as FileMark]
  return (
    <svg width={width} height={height} viewBox="0 0 24 24" aria-hidden {...mergeUiProps(rest, 'ui.icon')}>
      <rect x="1" y="1" width="22" height="22" rx="5" fill={ground} />
      <text
        x="12"
        y="16.4"
        textAnchor="middle"
        fontSize={sign.length > 2 ? 8.5 : 12}
        fontWeight="700"
        fontFamily="var(--font-family)"
        fill={name === 'javascript' ? '#1c1c1c' : '#fff'}
      >
        {sign}
      </text>
    </svg>
  )
}
