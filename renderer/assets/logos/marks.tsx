import type { ReactNode } from 'react'

import type { Draw } from './logo'

/**
 * The marks of makers and services, drawn by hand on a grid of 24 units and kept as simple as they can be while
 * one still knows them. The outermost units stay free, so that a round avatar cuts nothing off.
 */

const black = '#000'
const white = '#fff'

/** A mark of one colour, dark on light and light on dark. */
const inked = (draw: (ink: string) => ReactNode): { light: Draw; dark: Draw } => ({
  light: () => draw(black),
  dark: () => draw(white),
})

const round = { strokeLinecap: 'round', strokeLinejoin: 'round' } as const

export const openai = inked((ink) => (
  <g stroke={ink} strokeWidth="1.5">
    {[0, 60, 120].map((turn) => (
      <rect key={turn} x="8.4" y="4" width="7.2" height="16" rx="3.6" transform={`rotate(${turn} 12 12)`} />
    ))}
  </g>
))

export const anthropic = inked((ink) => (
  <path
    fill={ink}
    fillRule="evenodd"
    d="M8.7 5.5h2.8L17 18.5h-3l-1.1-2.8H7.3l-1.1 2.8h-3Zm1.4 3.6-1.9 4.3H12ZM13.6 5.5h2.9L21.5 18.5h-2.9Z"
  />
))

/** Turns clockwise from three o'clock; the circle counts 360 units round. */
const arc = (color: string, from: number, length: number) => (
  <circle
    cx="12"
    cy="12"
    r="7"
    stroke={color}
    strokeWidth="3.6"
    pathLength="360"
    strokeDasharray={`${length} 360`}
    transform={`rotate(${from} 12 12)`}
  />
)

export const google: Draw = () => (
  <>
    {arc('#ea4335', 205, 110)}
    {arc('#fbbc05', 150, 56)}
    {arc('#34a853', 50, 101)}
    {arc('#4285f4', 0, 51)}
    <path fill="#4285f4" d="M12 10.2h8.6c.1.6.2 1.2.2 1.8v1.8H12Z" />
  </>
)

const SPARKLE = 'M12 2.5c.5 5.6 3.9 9 9.5 9.5-5.6.5-9 3.9-9.5 9.5-.5-5.6-3.9-9-9.5-9.5 5.6-.5 9-3.9 9.5-9.5Z'

export const gemini: Draw = (id) => (
  <>
    <linearGradient id={id('a')} x1="3" y1="21" x2="21" y2="3" gradientUnits="userSpaceOnUse">
      <stop stopColor="#4285f4" />
      <stop offset=".55" stopColor="#7b6cf0" />
      <stop offset="1" stopColor="#d96570" />
    </linearGradient>
    <path fill={`url(#${id('a')})`} d={SPARKLE} />
  </>
)

export const deepseek: Draw = () => (
  <path
    fill="#4d6bfe"
    fillRule="evenodd"
    d="M2.8 10.7c0 5 3.7 8.5 8.6 8.5 2.4 0 4.3-.7 5.7-2 .9.6 1.9.8 3 .6-.8-.6-1.3-1.3-1.5-2.1.7-1 1.1-2.2 1.2-3.4 1.3-.3 2.1-1.3 2.2-2.9-1.1.6-2 .5-2.8-.2-.3-1.2-1.1-1.9-2.5-2 .1 1.4.5 2.4 1.3 3-1.1 1-2.6.9-4.2-.5-2-1.9-3.5-4.2-6.3-4.8.3 1 .2 1.7-.2 2.2-2.7-.4-4.5.9-4.5 3.6Zm10.6 1.2a1 1 0 1 1 0 2 1 1 0 0 1 0-2Z"
  />
)

export const qwen: Draw = () => (
  <g stroke="#615ced" strokeWidth="1.7" {...round}>
    {[0, 120, 240].map((turn) => (
      <path
        key={turn}
        d="M8.2 4.2h7.6L12 10.8 8.2 4.2ZM15.8 4.2l3.9 6.7"
        transform={`rotate(${turn} 12 12)`}
      />
    ))}
  </g>
)

const mistralRows: [color: string, blocks: string][] = [
  ['#ffcd00', '10001'],
  ['#ffa300', '11011'],
  ['#ff7a00', '11111'],
  ['#f44e0a', '10101'],
  ['#d92406', '10001'],
]

export const mistral: Draw = () => (
  <g shapeRendering="crispEdges">
    {mistralRows.map(([color, blocks], row) =>
      blocks
        .split('')
        .map(
          (block, column) =>
            block === '1' && (
              <rect
                key={`${row}-${column}`}
                x={4 + column * 3.2}
                y={4.5 + row * 3}
                width="3.2"
                height="3"
                fill={color}
              />
            ),
        ),
    )}
  </g>
)

export const meta: Draw = (id) => (
  <>
    <linearGradient id={id('a')} x1="3" y1="0" x2="21" y2="0" gradientUnits="userSpaceOnUse">
      <stop stopColor="#0064e0" />
      <stop offset=".5" stopColor="#0091ff" />
      <stop offset="1" stopColor="#0064e0" />
    </linearGradient>
    <path
      stroke={`url(#${id('a')})`}
      strokeWidth="2.4"
      {...round}
      d="M12 10.3C10.7 8.2 9.4 7 7.7 7 5.1 7 3.4 10.2 3.4 13.5c0 2.1.9 3.5 2.6 3.5 1.9 0 3.2-2.1 6-6.7C13.3 8.2 14.6 7 16.3 7c2.6 0 4.3 3.2 4.3 6.5 0 2.1-.9 3.5-2.6 3.5-1.9 0-3.2-2.1-6-6.7Z"
    />
  </>
)

export const ollama = inked((ink) => (
  <g stroke={ink} strokeWidth="1.4" {...round}>
    <path d="M8 8.8V4.9c0-2 2.4-2 2.5 0l.1 2.2h2.8l.1-2.2c.1-2 2.5-2 2.5 0v3.9c1.5 1 1.9 2.9 1 4.6 1.1 2 1.1 4.8 0 7.1M7 20.5c-1.1-2.3-1.1-5.1 0-7.1-.9-1.7-.5-3.6 1-4.6" />
    <ellipse cx="12" cy="13.2" rx="2.7" ry="2.1" />
    <path d="M8.3 11.7h.01M15.7 11.7h.01M12 12.8v.7" strokeWidth="1.7" />
  </g>
))

export const grok = inked((ink) => (
  <g stroke={ink} strokeWidth="2" strokeLinecap="round">
    <path d="M17.4 7.3A7.2 7.2 0 0 0 5.9 15.8M8.3 18.2A7.2 7.2 0 0 0 18.8 9.7" />
    <path d="m4.2 20.3 15.8-16.6" />
  </g>
))

export const github = inked((ink) => (
  <path
    fill={ink}
    d="M12 3a9 9 0 0 0-2.9 17.5c.5.1.6-.2.6-.4v-1.7c-2.5.5-3-1.1-3-1.1-.4-1-1-1.3-1-1.3-.8-.6.1-.6.1-.6.9.1 1.4.9 1.4.9.8 1.4 2.1 1 2.6.8.1-.6.3-1 .6-1.2-2-.2-4.1-1-4.1-4.5 0-1 .4-1.8.9-2.4-.1-.2-.4-1.2.1-2.4 0 0 .8-.2 2.5.9a8.6 8.6 0 0 1 4.5 0c1.7-1.2 2.5-.9 2.5-.9.5 1.2.2 2.2.1 2.4.6.6.9 1.4.9 2.4 0 3.5-2.1 4.3-4.1 4.5.3.3.6.8.6 1.7v2.5c0 .2.2.5.6.4A9 9 0 0 0 12 3Z"
  />
))

export const groq: Draw = () => (
  <g stroke="#f55036" strokeWidth="2.6" {...round}>
    <circle cx="12" cy="9.8" r="4.8" />
    <path d="M16.8 9.8v4.9A4.8 4.8 0 0 1 8.7 18.2" />
  </g>
)

export const perplexity: Draw = () => (
  <path
    stroke="#20808d"
    strokeWidth="1.5"
    {...round}
    d="M12 3.5v17M6.5 4 12 9.5 17.5 4v5.5h-11ZM4.5 9.5h15v7h-2.5M7 16.5H4.5v-7M7 20v-5.5l5-5 5 5V20l-5-4.7Z"
  />
)

export const huggingface: Draw = () => (
  <>
    <circle cx="12" cy="11.5" r="8" fill="#ffd21e" stroke="#ff9d0b" />
    <path d="M8.8 9.7c.3-1 1.7-1 2 0M13.2 9.7c.3-1 1.7-1 2 0" stroke="#3a3b45" strokeWidth="1.3" {...round} />
    <path d="M8.3 12.6c.8 3.9 6.6 3.9 7.4 0-1.2.7-2.4 1-3.7 1s-2.5-.3-3.7-1Z" fill="#3a3b45" />
    <path
      d="M3.3 16.3c.6-1 1.7-.6 2.6.4l1.7 1.6c.8.9.2 2.4-1.4 2.4-2 0-3.9-2.5-2.9-4.4ZM20.7 16.3c-.6-1-1.7-.6-2.6.4l-1.7 1.6c-.8.9-.2 2.4 1.4 2.4 2 0 3.9-2.5 2.9-4.4Z"
      fill="#ffd21e"
      stroke="#ff9d0b"
    />
  </>
)

export const moonshot = inked((ink) => (
  <path
    fill={ink}
    d="M12 3.5a8.5 8.5 0 0 1 8.3 6.7L5.1 7A8.5 8.5 0 0 1 12 3.5Zm-7.7 4.9 16.2 3.5c0 .9-.1 1.7-.3 2.5L3.6 10.8c.1-.9.4-1.7.7-2.4Zm-.8 3.9 16.2 3.5a8.5 8.5 0 0 1-1.5 2.1L4 14.9a8.6 8.6 0 0 1-.5-2.6Zm1.3 4.3 11.9 2.5A8.5 8.5 0 0 1 4.8 16.6Z"
  />
))

export const kimi = inked((ink) => (
  <>
    <path d="M6.5 5v14M15.5 5.5l-9 8M10.5 10.2 16 19" stroke={ink} strokeWidth="3" />
    <circle cx="19" cy="6" r="1.8" fill="#027aff" />
  </>
))

const Z = 'M6 5h12.5l-7.7 11H18v3H5.5l7.7-11H6Z'

export const zAi = inked((ink) => <path fill={ink} d={Z} />)
export const zhipu: Draw = () => <path fill="#3859ff" d={Z} />

export const minimax: Draw = (id) => (
  <>
    <linearGradient id={id('a')} x1="3" y1="0" x2="21" y2="0" gradientUnits="userSpaceOnUse">
      <stop stopColor="#e2167e" />
      <stop offset="1" stopColor="#fe603c" />
    </linearGradient>
    <path
      stroke={`url(#${id('a')})`}
      strokeWidth="1.8"
      {...round}
      d="M3.5 11v3M6.9 6.5v9a1.7 1.7 0 0 0 3.4 0V5.5a1.7 1.7 0 0 1 3.4 0v13a1.7 1.7 0 0 0 3.4 0V7.5M20.5 10v4"
    />
  </>
)

export const azure: Draw = () => (
  <>
    <path fill="#0f5ba7" d="M9.8 4.5h4.7L9.7 19.5H4.3Z" />
    <path fill="#2fa4ea" d="M14.5 4.5h-2.7l2.3 7-4.3 4.2 4.6 3.8h5.3Z" />
  </>
)

export const aws: Draw = () => (
  <>
    <path
      d="m12 4 5 2.8v5.5l-5 2.8-5-2.8V6.8Zm0 5.6 5-2.8M12 9.6 7 6.8m5 2.8v5.5"
      stroke="#8c5cf6"
      strokeWidth="1.6"
      {...round}
    />
    <path
      d="M4 16.5c4.6 3.6 10.8 3.7 15.6.4M20.5 19.3c.4-1.2.5-2.2.2-2.9-.8-.4-1.8-.4-2.9 0"
      stroke="#f90"
      strokeWidth="1.6"
      {...round}
    />
  </>
)

export const cohere: Draw = () => (
  <>
    <path
      fill="#39594d"
      d="M9.5 13.5c1.8 0 4-.4 6.7-1.5 3-1.3 4.3-2.6 4.3-4.6 0-2.4-1.9-3.9-4.6-3.9H9.2a5 5 0 0 0 0 10Z"
    />
    <path
      fill="#d18ee2"
      d="M11.3 17c0-1.8 1.1-3.3 2.8-4l2.3-.9c2.2-.9 4.4.7 4.4 3.2 0 2.4-2 4.7-4.8 4.7h-1.6c-1.8 0-3.1-1.3-3.1-3Z"
    />
    <path fill="#ff7759" d="M7 14.5c1.8 0 3.1 1.3 3.1 3S8.8 20.5 7 20.5s-2.9-1.3-2.9-3 1.1-3 2.9-3Z" />
  </>
)

export const nvidia: Draw = () => (
  <path
    fill="#76b900"
    fillRule="evenodd"
    d="M10 5.5h11v13H10v-2.2c3.9.2 6.7-1.9 7.6-4.3-1.5-2.7-4.2-4.4-7.6-4.3Zm0 3.4c2.3-.1 4 1 5.2 2.7-.9 1.9-2.8 3.4-5.2 3.2v-1.7c1.3.2 2.3-.4 2.9-1.4-.7-.9-1.7-1.3-2.9-1.2ZM9 7.8v1.2c-2.5.4-4 2-4.2 2.9.5 1.7 1.9 3 4.2 3v1.4c-3.5-.2-5.7-2.3-6.3-4.7C3.4 10 5.7 8 9 7.8Zm0 2.9v1.1c-.8.1-1.3.6-1.2 1 .2.5.6.8 1.2.9v1c-1.4-.1-2.4-1-2.6-2.1.2-1 1.2-1.8 2.6-1.9Z"
  />
)

export const openrouter: { light: Draw; dark: Draw } = {
  light: () => routes('#7624f4'),
  dark: () => routes('#c8ff00'),
}
function routes(ink: string) {
  return (
    <g fill={ink}>
      <path
        d="M3 12c4.5 0 5.5-4.3 10-4.3h3M3 12c4.5 0 5.5 4.3 10 4.3h3"
        fill="none"
        stroke={ink}
        strokeWidth="2.4"
      />
      <path d="m15.5 4.5 5.5 3.2-5.5 3.2ZM15.5 13.1l5.5 3.2-5.5 3.2Z" />
    </g>
  )
}

export const mcp = inked((ink) => (
  <g stroke={ink} strokeWidth="1.6" {...round}>
    <path d="m4 11.7 7.3-7.3a2.7 2.7 0 0 1 3.8 3.8l-5.5 5.5" />
    <path d="m9.7 13.6 5.4-5.4a2.7 2.7 0 0 1 3.8 3.8l-6.6 6.6a.9.9 0 0 0 0 1.3l1.3 1.3" />
    <path d="m13.2 6.3-5.4 5.4a2.7 2.7 0 0 0 3.8 3.8l5.4-5.4" />
  </g>
))

export const zentriin: Draw = (id) => (
  <>
    <linearGradient id={id('a')} x1="4" y1="4" x2="20" y2="20" gradientUnits="userSpaceOnUse">
      <stop stopColor="#1fb6a6" />
      <stop offset="1" stopColor="#1d5fd1" />
    </linearGradient>
    <path stroke={`url(#${id('a')})`} strokeWidth="3" {...round} d="M6 6.5h9.5L7 17.5h8.5" />
    <circle cx="18.7" cy="12" r="1.8" fill="#1fb6a6" />
  </>
)

export const searxng: Draw = () => (
  <g stroke="#3050ff" strokeWidth="2" {...round}>
    <circle cx="10.5" cy="10.5" r="6" />
    <path d="m15 15 5 5M8.3 8.3l4.4 4.4M12.7 8.3l-4.4 4.4" />
  </g>
)

/** A claw, open to the right. */
export const openclaw: Draw = () => (
  <path
    fill="#ff4d4d"
    d="M4 20.5c-.6-3 .3-5.6 2.3-7.5C4.6 8.2 8 3.6 13.4 3.5c3.1 0 5.8 1.5 7.1 4-2.9-.6-5.3.1-7.1 2.2 2.6.9 5 .9 7.4-.4-.4 4.1-3.6 7.2-7.8 7.2-1.5 0-2.8-.3-3.9-.9-1.3 1.1-1.7 2.8-1.3 4.9Z"
  />
)

export const firecrawl: Draw = () => (
  <path
    fill="#ff4c00"
    fillRule="evenodd"
    d="M12.8 3c.5 3.3 5.9 5.5 5.9 11a6.7 6.7 0 0 1-13.4 0c0-2.6 1.3-4.4 2.9-6 .2 1.3.7 2.1 1.6 2.6.2-3 1.1-5.6 3-7.6Zm-.7 9.6c-1.8 1.4-2.7 2.5-2.7 4a2.6 2.6 0 0 0 5.2 0c0-1.5-.9-2.6-2.5-4Z"
  />
)

/** Three ways out from one place. */
export const tavily: Draw = () => (
  <g strokeWidth="2.2" {...round}>
    <path stroke="#8fbcfa" d="M11.5 11.5V4M8.7 6.6 11.5 3.8l2.8 2.8" />
    <path stroke="#ffc131" d="M12.5 13h7.8M17.6 10.2l2.8 2.8-2.8 2.8" />
    <path stroke="#fe363b" d="m10.5 14.5-5.8 5.8M4.6 16.4v4h4" />
  </g>
)

export const bailian: Draw = () => (
  <g stroke="#00bfab" strokeWidth="2" {...round}>
    <path d="m12 3.5 7.4 4.2v8.6L12 20.5l-7.4-4.2V7.7Z" />
    <path d="M4.9 7.9 12 12l7.1-4.1M12 12v8.2" />
  </g>
)

/** A cube within a cube. */
export const tesseract = inked((ink) => (
  <g stroke={ink} strokeWidth="1.4" {...round}>
    <path d="M4 4h16v16H4ZM8.7 8.7h6.6v6.6H8.7ZM4 4l4.7 4.7M20 4l-4.7 4.7M20 20l-4.7-4.7M4 20l4.7-4.7" />
  </g>
))

export const pulse: Draw = () => (
  <path stroke="#00968f" strokeWidth="2.2" {...round} d="M3 12.5h4l2.4-7 4.6 13 2.5-8.2 1.3 2.2H21" />
)
