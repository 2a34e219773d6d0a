import { type ComponentProps, useId } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

type LogoProps = ComponentProps<'svg'>

export function FinderIcon({ className, ...rest }: LogoProps) {
  const id = useId()
  return (
    <svg
      role="img"
      aria-label="Finder"
      viewBox="0 0 512 512"
      fill="none"
      className={className}
      {...mergeUiProps(rest, 'icons.finder-icon.img')}
    >
      <defs>
        <linearGradient id={`finder-sky-${id}`} x1="0" y1="1" x2="0" y2="0">
          <stop stopColor="#1e73f2" />
          <stop offset="1" stopColor="#19d3fd" />
        </linearGradient>
        <linearGradient id={`finder-face-${id}`} x1="0" y1="1" x2="0" y2="0">
          <stop stopColor="#dbe9f4" />
          <stop offset="1" stopColor="#f7f6f6" />
        </linearGradient>
      </defs>
      <rect width="512" height="512" rx="77" fill={`url(#finder-sky-${id})`} />
      <path
        d="M300 0c-32 66-52 150-55 264h62c-2 90 6 170 25 248h103a77 77 0 0 0 77-77V77a77 77 0 0 0-77-77Z"
        fill={`url(#finder-face-${id})`}
      />
      <g stroke="#000" strokeWidth="20" strokeLinecap="round" strokeLinejoin="round">
        <path d="M150 150v42M372 150v42" />
        <path d="M300 10c-32 64-52 146-55 254h62c-2 88 6 166 24 238" />
        <path d="M100 330c92 78 220 78 312 0" />
      </g>
    </svg>
  )
}

export function CursorIcon({ className, ...rest }: LogoProps) {
  return (
    <svg
      width={56}
      height={56}
      viewBox="0 0 24 24"
      fill="currentColor"
      fillRule="evenodd"
      className={cn('flex-none', className)}
      {...mergeUiProps(rest, 'icons.cursor-icon')}
    >
      <title>Cursor</title>
      <path d="M12 1.5 21.5 6.8v10.4L12 22.5 2.5 17.2V6.8ZM5 7.7 12 11.7v8.2L20 7.7Z" />
    </svg>
  )
}

export function VsCodeIcon(props: LogoProps) {
  return (
    <svg
      viewBox="0 0 24 24"
      width="1em"
      height="1em"
      fill="none"
      {...mergeUiProps(props, 'icons.vs-code-icon')}
    >
      <path d="M17 1.8 22 4.2v15.6l-5 2.4Z" fill="#2aa3ee" />
      <path d="M17 1.8 3.6 14.1l1.9 1.6L17 7Z" fill="#0a6fb8" />
      <path d="M17 22.2 3.6 9.9l1.9-1.6L17 17Z" fill="#1489d6" />
    </svg>
  )
}

export function ZedIcon(props: LogoProps) {
  return (
    <svg viewBox="0 0 24 24" width="1em" height="1em" fill="none" {...mergeUiProps(props, 'icons.zed-icon')}>
      <path
        d="M21 8v11.5a1.5 1.5 0 0 1-1.5 1.5H8M3 16V4.5A1.5 1.5 0 0 1 4.5 3H20L6 17h9v-3M9 10V7h6"
        stroke="currentColor"
        strokeWidth="2"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  )
}

export function JoplinIcon(props: LogoProps) {
  return (
    <svg
      width={16}
      height={16}
      viewBox="0 0 24 24"
      fill="var(--muted-foreground)"
      {...mergeUiProps(props, 'icons.joplin-icon')}
    >
      <path d="M9.5 2H20v4h-2.5v9.5A6.5 6.5 0 0 1 11 22c-3.9 0-7-2.5-7-6.3h4.5c.2 1.4 1.1 2.3 2.5 2.3s2.3-1 2.3-2.6V6H9.5Z" />
    </svg>
  )
}

export function SiyuanIcon(props: LogoProps) {
  return (
    <svg viewBox="0 0 24 24" width="1em" height="1em" {...mergeUiProps(props, 'icons.siyuan-icon')}>
      <path d="M2 8.5 7 4v11.5L2 20ZM12 8.5 17 4v11.5L12 20Z" fill="#d23f31" />
      <path d="m7 4 5 4.5V20l-5-4.5ZM17 4l5 4.5V20l-5-4.5Z" fill="#747b85" />
    </svg>
  )
}

/** Three links that hold each other. */
export function McpLogo(props: LogoProps) {
  return (
    <svg
      viewBox="0 0 24 24"
      width="1em"
      height="1em"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.7"
      strokeLinecap="round"
      strokeLinejoin="round"
      {...mergeUiProps(props, 'icons.mcp-logo')}
    >
      <path d="m2.5 11.5 8.2-8.2a3 3 0 0 1 4.2 4.2l-6.2 6.2" />
      <path d="m8.8 13.6 6.1-6.1a3 3 0 0 1 4.3 0 3 3 0 0 1 0 4.3l-7.4 7.4a1 1 0 0 0 0 1.4l1.5 1.5" />
      <path d="m12.8 5.4-6.1 6.1a3 3 0 0 0 0 4.3 3 3 0 0 0 4.3 0l6.1-6.1" />
    </svg>
  )
}
