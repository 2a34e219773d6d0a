import {
  CopyIcon as Copy,
  createLucideIcon,
  type LucideIcon,
  type LucideProps,
  PencilIcon,
  RefreshCwIcon,
  RotateCcwIcon,
  Trash2Icon,
} from 'lucide-react'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

interface GlyphProps extends ComponentProps<'svg'> {
  size?: number | string
}

/** Two braces around a cross: a variable in a template. */
export function BracesVariableIcon({ size = '1em', ...rest }: GlyphProps) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="currentColor"
      aria-hidden
      focusable="false"
      {...mergeUiProps(rest, 'icons.braces-variable-icon')}
    >
      <path d="M8 3a1 1 0 0 1 0 2 2 2 0 0 0-2 2v3a3 3 0 0 1-1 2 3 3 0 0 1 1 2v3a2 2 0 0 0 2 2 1 1 0 0 1 0 2 4 4 0 0 1-4-4v-3a1 1 0 0 0-1-1 1 1 0 0 1 0-2 1 1 0 0 0 1-1V7a4 4 0 0 1 4-4Zm8 0a4 4 0 0 1 4 4v3a1 1 0 0 0 1 1 1 1 0 0 1 0 2 1 1 0 0 0-1 1v3a4 4 0 0 1-4 4 1 1 0 0 1 0-2 2 2 0 0 0 2-2v-3a3 3 0 0 1 1-2 3 3 0 0 1-1-2V7a2 2 0 0 0-2-2 1 1 0 0 1 0-2Zm-5.8 5.8L12 10.6l1.8-1.8a1 1 0 0 1 1.4 1.4L13.4 12l1.8 1.8a1 1 0 0 1-1.4 1.4L12 13.4l-1.8 1.8a1 1 0 0 1-1.4-1.4l1.8-1.8-1.8-1.8a1 1 0 0 1 1.4-1.4Z" />
    </svg>
  )
}

export function LoadingIcon({ size = '1em', className, ...rest }: GlyphProps) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="currentColor"
      className={cn('animation-rotate', className)}
      {...mergeUiProps(rest, 'icons.loading-icon')}
    >
      <path d="M12 2a1 1 0 0 1 0 2 8 8 0 1 0 8 8 1 1 0 0 1 2 0A10 10 0 1 1 12 2Z" />
    </svg>
  )
}

interface FileGlyphProps extends GlyphProps {
  text?: string
}

/** A file icon with the file type written on it. */
export function BaseFileIcon({ text = 'SVG', size = '1.1em', ...rest }: FileGlyphProps) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      {...mergeUiProps(rest, 'icons.base-file-icon.svg4')}
    >
      <path d="M4 10.5V4a2 2 0 0 1 2-2h8.5L20 7.5V20a2 2 0 0 1-2 2h-1" />
      <path d="M14 2v6h6" />
      <text
        x="1"
        y="21.5"
        textLength="13.5"
        lengthAdjust="spacingAndGlyphs"
        fontSize="8.5"
        fontWeight="700"
        fontFamily="var(--font-family)"
        fill="currentColor"
        stroke="none"
      >
        {text}
      </text>
    </svg>
  )
}

export function FileSvgIcon(props: GlyphProps) {
  return <BaseFileIcon text="SVG" {...props} />
}

export function FilePngIcon(props: GlyphProps) {
  return <BaseFileIcon text="PNG" {...props} />
}

const outline = {
  viewBox: '0 0 24 24',
  fill: 'none',
  stroke: 'currentColor',
  strokeWidth: 2,
  strokeLinecap: 'round',
  strokeLinejoin: 'round',
} as const

export function BackToMainWindowIcon({ size = 24, ...rest }: GlyphProps) {
  return (
    <svg width={size} height={size} {...outline} {...mergeUiProps(rest, 'icons.back-to-main-window')}>
      <path d="M21 11V6a2 2 0 0 0-2-2H5a2 2 0 0 0-2 2v12a2 2 0 0 0 2 2h5" />
      <rect x="14" y="15" width="7" height="5" rx="1" />
      <path d="M12 8H8v4m0-4 5 5" />
    </svg>
  )
}

export function OpenInNewWindowIcon({ size = 24, ...rest }: GlyphProps) {
  return (
    <svg width={size} height={size} {...outline} {...mergeUiProps(rest, 'icons.open-in-new-window')}>
      <path d="M11 20H5a2 2 0 0 1-2-2V9a2 2 0 0 1 2-2h2" />
      <rect x="11" y="4" width="10" height="9" rx="2" />
      <path d="M11 17h4a2 2 0 0 0 2-2" />
    </svg>
  )
}

/** Gives an icon of the set the size of normal text by default. */
function atTextSize(Glyph: LucideIcon) {
  return function TextSizedIcon(props: LucideProps) {
    return <Glyph size="1rem" {...props} />
  }
}

export const CopyIcon = atTextSize(Copy)
export const DeleteIcon = atTextSize(Trash2Icon)
export const EditIcon = atTextSize(PencilIcon)
export const RefreshIcon = atTextSize(RefreshCwIcon)
export const ResetIcon = atTextSize(RotateCcwIcon)

/** A round face with two feelers. */
export const OpenClawIcon = createLucideIcon('OpenClaw', [
  ['circle', { cx: '12', cy: '13', r: '7', key: 'face' }],
  ['path', { d: 'M9 6.7 7 3', key: 'left-feeler' }],
  ['path', { d: 'M15 6.7 17 3', key: 'right-feeler' }],
  ['path', { d: 'M9.5 12.5h.01', key: 'left-eye' }],
  ['path', { d: 'M14.5 12.5h.01', key: 'right-eye' }],
  ['path', { d: 'M10 19.7V22', key: 'left-leg' }],
  ['path', { d: 'M14 19.7V22', key: 'right-leg' }],
])

/** A sidebar icon: a frame with a short bar for collapsing, or a long one for expanding. */
const sidebarGlyph = (name: string, bar: string) =>
  function SidebarGlyph({ size = 24, ...rest }: GlyphProps) {
    return (
      <svg
        width={size}
        height={size}
        viewBox="0 0 24 24"
        fill="none"
        stroke="currentColor"
        strokeWidth={1.7}
        strokeLinecap="round"
        aria-hidden
        focusable="false"
        {...mergeUiProps(rest, name)}
      >
        <rect x="3.5" y="4" width="17" height="16" rx="4" />
        <path d={bar} />
      </svg>
    )
  }
export const SidebarCollapseIcon = /* @__PURE__ */ sidebarGlyph('icons.sidebar-collapse-icon', 'M8.2 8v8')
export const SidebarExpandIcon = /* @__PURE__ */ sidebarGlyph('icons.sidebar-expand-icon', 'M9.5 5v14')
